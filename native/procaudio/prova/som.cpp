// No lugar de `processo.cpp`: um sistema que toca, em tempo real, quadros numerados. O ouvido esquerdo traz o número, e
// o direito o mesmo com o sinal trocado.
#include <windows.h>
#include <audioclient.h>
#include <atomic>
#include <cstdint>
#include <string>
#include <vector>
#include "../evento.hpp"
#include "../objeto.hpp"
#include "../processo.hpp"

namespace {

enum Processo : DWORD { TOCA = 1, CAI = 2, RECUSA = 3 };
constexpr UINT32 PACOTE = 480;
constexpr DWORD PACOTE_MS = 10;
constexpr int PACOTES_ATE_CAIR = 5;

std::atomic<int> abertos{0};

/** O Node lê na hora o ambiente do processo. Uma alça nova é a primeira livre: sobe quando as outras se perdem. */
void contar(int mais) {
  const Evento sonda;
  const auto alca = reinterpret_cast<uintptr_t>(HANDLE{sonda});
  SetEnvironmentVariableW(L"SONS_ABERTOS", std::to_wstring(abertos += mais).c_str());
  SetEnvironmentVariableW(L"ALCA_LIVRE", std::to_wstring(alca).c_str());
}

class Cliente final : public Objeto<IAudioClient, IAudioCaptureClient> {
 public:
  explicit Cliente(DWORD pid) : pid(pid) { contar(1); }

  STDMETHODIMP QueryInterface(REFIID qual, void** onde) override {
    if (qual == __uuidof(IAudioCaptureClient)) *onde = static_cast<IAudioCaptureClient*>(this);
    else *onde = static_cast<IAudioClient*>(this);
    AddRef();
    return S_OK;
  }

  STDMETHODIMP Initialize(AUDCLNT_SHAREMODE, DWORD, REFERENCE_TIME, REFERENCE_TIME, const WAVEFORMATEX* pedido,
                          const GUID*) override {
    const bool certo = pedido->nSamplesPerSec == 48'000 && pedido->nChannels == 2 && pedido->wBitsPerSample == 16;
    return certo ? S_OK : AUDCLNT_E_UNSUPPORTED_FORMAT;
  }
  STDMETHODIMP SetEventHandle(HANDLE sinal) override {
    haSom = sinal;
    return S_OK;
  }
  STDMETHODIMP GetService(REFIID qual, void** onde) override { return QueryInterface(qual, onde); }
  STDMETHODIMP Start() override {
    comeco = GetTickCount64();
    const WAITORTIMERCALLBACK avisar = [](void* sinal, BOOLEAN) { SetEvent(sinal); };
    return CreateTimerQueueTimer(&relogio, nullptr, avisar, haSom, PACOTE_MS, PACOTE_MS, 0) ? S_OK : E_FAIL;
  }
  STDMETHODIMP Stop() override {
    DeleteTimerQueueTimer(nullptr, relogio, INVALID_HANDLE_VALUE);
    return S_OK;
  }
  STDMETHODIMP GetNextPacketSize(UINT32* quadros) override {
    if (pid == CAI && pacotes == PACOTES_ATE_CAIR) return AUDCLNT_E_DEVICE_INVALIDATED;
    *quadros = (pacotes + 1) * PACOTE_MS <= GetTickCount64() - comeco ? PACOTE : 0;
    return S_OK;
  }
  STDMETHODIMP GetBuffer(BYTE** dados, UINT32* quadros, DWORD* avisos, UINT64*, UINT64*) override {
    for (UINT32 i = 0; i < PACOTE; i++) {
      const auto numero = static_cast<int16_t>((pacotes * PACOTE + i) % 32'768);
      pacote[2 * i] = numero;
      pacote[2 * i + 1] = -numero;
    }
    *dados = reinterpret_cast<BYTE*>(pacote.data());
    *quadros = PACOTE;
    *avisos = 0;
    return S_OK;
  }
  STDMETHODIMP ReleaseBuffer(UINT32) override {
    pacotes++;
    return S_OK;
  }

  STDMETHODIMP GetBufferSize(UINT32*) override { return E_NOTIMPL; }
  STDMETHODIMP GetStreamLatency(REFERENCE_TIME*) override { return E_NOTIMPL; }
  STDMETHODIMP GetCurrentPadding(UINT32*) override { return E_NOTIMPL; }
  STDMETHODIMP IsFormatSupported(AUDCLNT_SHAREMODE, const WAVEFORMATEX*, WAVEFORMATEX**) override { return E_NOTIMPL; }
  STDMETHODIMP GetMixFormat(WAVEFORMATEX**) override { return E_NOTIMPL; }
  STDMETHODIMP GetDevicePeriod(REFERENCE_TIME*, REFERENCE_TIME*) override { return E_NOTIMPL; }
  STDMETHODIMP Reset() override { return E_NOTIMPL; }

 private:
  ~Cliente() override { contar(-1); }

  const DWORD pid;
  HANDLE haSom = nullptr;
  HANDLE relogio = nullptr;
  ULONGLONG comeco = 0;
  ULONGLONG pacotes = 0;
  std::vector<int16_t> pacote = std::vector<int16_t>(2 * PACOTE);
};

}  // namespace

HRESULT pedirSomDoProcesso(DWORD pid, HANDLE, IAudioClient** cliente) {
  if (pid == RECUSA) return E_ACCESSDENIED;
  *cliente = new Cliente(pid);
  return S_OK;
}
