#include "processo.hpp"
#include <mmdeviceapi.h>
#include <objidl.h>
#include <wrl/client.h>
#include "evento.hpp"
#include "objeto.hpp"

using Microsoft::WRL::ComPtr;

namespace {

/** Como `AUDIOCLIENT_ACTIVATION_PARAMS`, que o compilador ainda não conhece. */
struct Parametros {
  DWORD tipo = 1;  // o som de processos
  DWORD pid;
  DWORD modo = 0;  // o deste e dos que ele abriu; 1 seria o de todos os outros
};

/**
 * Quem ouve que o pedido foi respondido. Guarda também os parâmetros dele: quem desiste de esperar vai embora antes do
 * sistema, que ainda os lê. `IAgileObject` diz que qualquer thread o pode chamar; sem isso o pedido é recusado.
 */
class Pedido final : public Objeto<IActivateAudioInterfaceCompletionHandler, IAgileObject> {
 public:
  explicit Pedido(DWORD pid) : parametros{.pid = pid} {
    dados.vt = VT_BLOB;
    dados.blob.cbSize = sizeof parametros;
    dados.blob.pBlobData = reinterpret_cast<BYTE*>(&parametros);
  }

  const Evento respondido;
  PROPVARIANT dados{};

  STDMETHODIMP QueryInterface(REFIID qual, void** onde) override {
    if (qual == __uuidof(IAgileObject)) {
      *onde = static_cast<IAgileObject*>(this);
    } else if (qual == __uuidof(IUnknown) || qual == __uuidof(IActivateAudioInterfaceCompletionHandler)) {
      *onde = static_cast<IActivateAudioInterfaceCompletionHandler*>(this);
    } else {
      *onde = nullptr;
      return E_NOINTERFACE;
    }
    AddRef();
    return S_OK;
  }
  STDMETHODIMP ActivateCompleted(IActivateAudioInterfaceAsyncOperation*) override {
    SetEvent(respondido);
    return S_OK;
  }

 private:
  Parametros parametros;
};

}  // namespace

HRESULT pedirSomDoProcesso(DWORD pid, HANDLE parar, IAudioClient** cliente) {
  ComPtr<Pedido> pedido;
  pedido.Attach(new Pedido(pid));
  ComPtr<IActivateAudioInterfaceAsyncOperation> operacao;
  HRESULT feito = ActivateAudioInterfaceAsync(L"VAD\\Process_Loopback", __uuidof(IAudioClient), &pedido->dados,
                                              pedido.Get(), &operacao);
  if (FAILED(feito)) return feito;
  const HANDLE sinais[] = {parar, pedido->respondido};
  if (WaitForMultipleObjects(2, sinais, FALSE, INFINITE) != WAIT_OBJECT_0 + 1) return E_ABORT;
  ComPtr<IUnknown> resposta;
  HRESULT resultado = E_FAIL;
  feito = operacao->GetActivateResult(&resultado, &resposta);
  if (FAILED(feito)) return feito;
  if (FAILED(resultado)) return resultado;
  return resposta ? resposta->QueryInterface(__uuidof(IAudioClient), reinterpret_cast<void**>(cliente)) : E_NOINTERFACE;
}
