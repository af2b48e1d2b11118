#include "captura.hpp"
#include <avrt.h>
#include <wrl/client.h>
#include <chrono>
#include <cstdio>
#include <stdexcept>
#include <utility>
#include "processo.hpp"

using Microsoft::WRL::ComPtr;
using namespace std::chrono_literals;

namespace {

constexpr auto ESPERA_PARA_ABRIR = 5s;
constexpr DWORD ESPERA_PARA_REABRIR_MS = 1000;
constexpr DWORD ESPERA_POR_SOM_MS = 1000;
/** Quanto som espera por uma página ocupada. */
constexpr DWORD ATRASO_MAX_MS = 200;
/** O sistema o mede em décimos de microssegundo. */
constexpr REFERENCE_TIME MEMORIA_DO_SISTEMA = 200 * 10'000;

/** Só dentro de um apartamento a thread pode pedir objetos ao sistema, e todos têm de sumir antes dele. */
class Apartamento {
 public:
  Apartamento() : feito(CoInitializeEx(nullptr, COINIT_MULTITHREADED)) {}
  ~Apartamento() {
    if (SUCCEEDED(feito)) CoUninitialize();
  }
  Apartamento(const Apartamento&) = delete;
  Apartamento& operator=(const Apartamento&) = delete;

 private:
  HRESULT feito;
};

/** O som não pode falhar quando um jogo toma o processador inteiro. */
class PrioridadeDeSom {
 public:
  PrioridadeDeSom() : tarefa(AvSetMmThreadCharacteristicsW(L"Audio", &indice)) {}
  ~PrioridadeDeSom() {
    if (tarefa) AvRevertMmThreadCharacteristics(tarefa);
  }
  PrioridadeDeSom(const PrioridadeDeSom&) = delete;
  PrioridadeDeSom& operator=(const PrioridadeDeSom&) = delete;

 private:
  DWORD indice = 0;
  HANDLE tarefa;
};

std::runtime_error recusa(DWORD pid, HRESULT motivo) {
  char texto[96];
  std::snprintf(texto, sizeof texto, "O Windows não deu o som do processo %lu (0x%08lx).", pid,
                static_cast<unsigned long>(motivo));
  return std::runtime_error(texto);
}

}  // namespace

Captura::Captura(DWORD pid, Formato formato, std::function<void()> aoTerSom)
    : pid(pid), formato(formato), aoTerSom(std::move(aoTerSom)) {
  std::promise<HRESULT> abertura;
  std::future<HRESULT> aberta = abertura.get_future();
  thread = std::jthread([this, abertura = std::move(abertura)]() mutable { ouvir(std::move(abertura)); });
  const bool respondeu = aberta.wait_for(ESPERA_PARA_ABRIR) == std::future_status::ready;
  const HRESULT motivo = respondeu ? aberta.get() : HRESULT_FROM_WIN32(ERROR_TIMEOUT);
  if (FAILED(motivo)) throw recusa(pid, motivo);
}

std::vector<int16_t> Captura::tomar() {
  const std::lock_guard trancada(tranca);
  return std::exchange(guardadas, {});
}

void Captura::ouvir(std::promise<HRESULT> abertura) {
  const Apartamento apartamento;
  const PrioridadeDeSom prioridade;
  bool abriu = false;
  do {
    HRESULT motivo = E_OUTOFMEMORY;
    try {
      motivo = capturar([&] {
        if (!std::exchange(abriu, true)) abertura.set_value(S_OK);
      });
    } catch (const std::exception&) {
      // Faltou memória: também passa.
    }
    if (!abriu) {
      abertura.set_value(motivo);
      return;
    }
    // O serviço de som reinicia, e o aparelho pode ser tirado: o som volta quando eles voltarem.
  } while (WaitForSingleObject(parar, ESPERA_PARA_REABRIR_MS) == WAIT_TIMEOUT);
}

HRESULT Captura::capturar(const std::function<void()>& aoAbrir) {
  const Evento haSom;
  ComPtr<IAudioClient> cliente;
  HRESULT feito = pedirSomDoProcesso(pid, parar, &cliente);
  if (FAILED(feito)) return feito;

  WAVEFORMATEX pcm{};
  pcm.wFormatTag = WAVE_FORMAT_PCM;
  pcm.nChannels = formato.canais;
  pcm.nSamplesPerSec = formato.amostrasPorSegundo;
  pcm.wBitsPerSample = 16;
  pcm.nBlockAlign = formato.canais * sizeof(int16_t);
  pcm.nAvgBytesPerSec = formato.amostrasPorSegundo * pcm.nBlockAlign;
  constexpr DWORD MODO = AUDCLNT_STREAMFLAGS_LOOPBACK | AUDCLNT_STREAMFLAGS_EVENTCALLBACK |
                         AUDCLNT_STREAMFLAGS_AUTOCONVERTPCM | AUDCLNT_STREAMFLAGS_SRC_DEFAULT_QUALITY;
  feito = cliente->Initialize(AUDCLNT_SHAREMODE_SHARED, MODO, MEMORIA_DO_SISTEMA, 0, &pcm, nullptr);
  if (FAILED(feito)) return feito;
  feito = cliente->SetEventHandle(haSom);
  if (FAILED(feito)) return feito;
  ComPtr<IAudioCaptureClient> leitor;
  feito = cliente->GetService(__uuidof(IAudioCaptureClient), reinterpret_cast<void**>(leitor.GetAddressOf()));
  if (FAILED(feito)) return feito;
  feito = cliente->Start();
  if (FAILED(feito)) return feito;
  aoAbrir();

  const HANDLE sinais[] = {parar, haSom};
  while (SUCCEEDED(feito) && WaitForMultipleObjects(2, sinais, FALSE, ESPERA_POR_SOM_MS) != WAIT_OBJECT_0) {
    feito = recolher(*leitor.Get());
  }
  cliente->Stop();
  return feito;
}

HRESULT Captura::recolher(IAudioCaptureClient& leitor) {
  UINT32 quadros = 0;
  HRESULT feito = leitor.GetNextPacketSize(&quadros);
  while (SUCCEEDED(feito) && quadros > 0) {
    BYTE* dados = nullptr;
    DWORD avisos = 0;
    feito = leitor.GetBuffer(&dados, &quadros, &avisos, nullptr, nullptr);
    if (FAILED(feito)) break;
    const bool silencio = avisos & AUDCLNT_BUFFERFLAGS_SILENT;
    guardar(silencio ? nullptr : reinterpret_cast<const int16_t*>(dados), size_t{quadros} * formato.canais);
    feito = leitor.ReleaseBuffer(quadros);
    if (SUCCEEDED(feito)) feito = leitor.GetNextPacketSize(&quadros);
  }
  return feito;
}

/** Sem amostras, é silêncio. */
void Captura::guardar(const int16_t* amostras, size_t quantas) {
  {
    const std::lock_guard trancada(tranca);
    if (amostras) guardadas.insert(guardadas.end(), amostras, amostras + quantas);
    else guardadas.resize(guardadas.size() + quantas);
    const size_t cabem = size_t{formato.amostrasPorSegundo} * ATRASO_MAX_MS / 1000 * formato.canais;
    if (guardadas.size() > cabem) guardadas.erase(guardadas.begin(), guardadas.end() - cabem);
  }
  aoTerSom();
}
