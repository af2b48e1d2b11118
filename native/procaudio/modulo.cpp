#include <array>
#include <charconv>
#include <cstring>
#include <memory>
#include <unordered_map>
#include "captura.hpp"
#include "janelas.hpp"
#include "valores.hpp"

using valores::criar;
using valores::exigir;

namespace {

using Dados = std::array<napi_value, 3>;

/** Uma captura e a página que a pediu. Quem a apaga é o Node, quando nada mais pode chegar por ela. */
struct Entrega {
  napi_threadsafe_function paraAPagina = nullptr;
  std::unique_ptr<Captura> captura;
};

/** O que o módulo guarda de uma página. Outra carga dela, no mesmo processo, tem o seu. */
struct Pagina {
  std::unordered_map<uint32_t, Entrega*> entregas;
  uint32_t ultima = 0;
};

Pagina& paginaDe(napi_env env) {
  void* pagina = nullptr;
  exigir(anfitriao::napi_get_instance_data(env, &pagina));
  return *static_cast<Pagina*>(pagina);
}

void entregar(napi_env env, napi_value onData, void* dado, void*) {
  auto& captura = static_cast<Entrega*>(dado)->captura;
  if (!env || !captura) return;
  const std::vector<int16_t> amostras = captura->tomar();
  if (amostras.empty()) return;
  const size_t bytes = amostras.size() * sizeof(int16_t);
  void* memoria = nullptr;
  napi_value quem, buffer, bloco;
  if (anfitriao::napi_create_arraybuffer(env, bytes, &memoria, &buffer) != napi_ok) return;
  std::memcpy(memoria, amostras.data(), bytes);
  if (anfitriao::napi_create_typedarray(env, napi_int16_array, amostras.size(), buffer, 0, &bloco) != napi_ok) return;
  anfitriao::napi_get_undefined(env, &quem);
  anfitriao::napi_call_function(env, quem, onData, 1, &bloco, nullptr);
}

/** A thread da captura termina aqui dentro: depois disto ninguém mais fala com a página. */
void calar(void* entrega) { static_cast<Entrega*>(entrega)->captura.reset(); }

void encerrar(napi_env env, Entrega* entrega) {
  anfitriao::napi_remove_env_cleanup_hook(env, calar, entrega);
  calar(entrega);
  anfitriao::napi_release_threadsafe_function(entrega->paraAPagina, napi_tsfn_abort);
}

napi_value start(napi_env env, const Dados& dados) {
  const auto [pid, opcoes, onData] = dados;
  const DWORD processo = valores::numero(env, pid, "O processo é um número.");
  const Formato formato{
      valores::numero(env, valores::campo(env, opcoes, "sampleRate"), "`sampleRate` é um número."),
      static_cast<WORD>(valores::numero(env, valores::campo(env, opcoes, "channels"), "`channels` é um número."))};
  if (!valores::booleano(env, valores::campo(env, opcoes, "includeTree"), "`includeTree` é sim ou não.")) {
    throw std::runtime_error("O Windows só dá o som de um processo junto com o dos que ele abriu.");
  }

  auto nova = std::make_unique<Entrega>();
  napi_threadsafe_function paraAPagina = nullptr;
  // Um aviso na fila basta: quem o atende toma tudo o que houver.
  exigir(anfitriao::napi_create_threadsafe_function(
             env, onData, nullptr, criar(env, std::wstring(L"procaudio")), 1, 1, nova.get(),
             [](napi_env, void* entrega, void*) { delete static_cast<Entrega*>(entrega); }, nova.get(), entregar,
             &paraAPagina),
         "Falta quem receba o som.");
  Entrega* entrega = nova.release();
  entrega->paraAPagina = paraAPagina;
  // Depois da função acima: a página que acaba desfaz tudo de trás para a frente, e a thread tem de parar antes dela.
  anfitriao::napi_add_env_cleanup_hook(env, calar, entrega);
  try {
    entrega->captura = std::make_unique<Captura>(processo, formato, [paraAPagina] {
      anfitriao::napi_call_threadsafe_function(paraAPagina, nullptr, napi_tsfn_nonblocking);
    });
  } catch (...) {
    encerrar(env, entrega);
    throw;
  }
  Pagina& pagina = paginaDe(env);
  pagina.entregas[++pagina.ultima] = entrega;
  return criar(env, DWORD{pagina.ultima});
}

napi_value stop(napi_env env, const Dados& dados) {
  auto& entregas = paginaDe(env).entregas;
  const auto achada = entregas.find(valores::numero(env, dados[0], "A captura é um número."));
  if (achada == entregas.end()) return nullptr;
  encerrar(env, achada->second);
  entregas.erase(achada);
  return nullptr;
}

/** `window:`, o número da janela, `:` e mais um número. */
napi_value pidForWindowId(napi_env env, const Dados& dados) {
  const std::wstring fonte = valores::texto(env, dados[0], "A fonte é um texto.");
  const std::string ascii(fonte.begin(), fonte.end());
  constexpr std::string_view COMECO = "window:";
  uintptr_t numero = 0;
  if (ascii.starts_with(COMECO)) std::from_chars(ascii.data() + COMECO.size(), ascii.data() + ascii.size(), numero);
  return criar(env, donoDaJanela(reinterpret_cast<HWND>(numero)));
}

napi_value fullscreenApps(napi_env env, const Dados&) {
  return valores::lista(env, janelasEmTelaCheia(), [env](const Janela& janela) {
    return valores::objeto(env, {{"pid", criar(env, janela.pid)},
                                 {"title", criar(env, janela.titulo)},
                                 {"monitor", criar(env, janela.monitor)}});
  });
}

napi_value gameWindows(napi_env env, const Dados&) {
  return valores::lista(env, janelasAbertas(), [env](const Janela& janela) {
    return valores::objeto(env, {{"pid", criar(env, janela.pid)},
                                 {"exe", criar(env, janela.exe)},
                                 {"title", criar(env, janela.titulo)},
                                 {"cls", criar(env, janela.classe)},
                                 {"fullscreen", criar(env, janela.telaCheia)},
                                 {"foreground", criar(env, janela.naFrente)},
                                 {"minimized", criar(env, janela.minimizada)},
                                 {"rect", criar(env, janela.area)},
                                 {"monitor", criar(env, janela.monitor)}});
  });
}

napi_value processModules(napi_env env, const Dados& dados) {
  return criar(env, modulosDoProcesso(valores::numero(env, dados[0], "O processo é um número.")));
}

napi_value windowTitlesOf(napi_env env, const Dados& dados) {
  return criar(env, titulosDoPrograma(valores::texto(env, dados[0], "O programa é um texto.")));
}

/** O que uma operação lança vira um erro de JavaScript: uma exceção não atravessa o Node. */
template <napi_value (*operacao)(napi_env, const Dados&)>
napi_value chamar(napi_env env, napi_callback_info chamada) {
  try {
    Dados dados;
    size_t quantos = dados.size();
    exigir(anfitriao::napi_get_cb_info(env, chamada, &quantos, dados.data(), nullptr, nullptr));
    return operacao(env, dados);
  } catch (const std::exception& erro) {
    anfitriao::napi_throw_error(env, nullptr, erro.what());
    return nullptr;
  }
}

template <napi_value (*operacao)(napi_env, const Dados&)>
void oferecer(napi_env env, napi_value modulo, const char* nome) {
  napi_value funcao;
  exigir(anfitriao::napi_create_function(env, nome, NAPI_AUTO_LENGTH, chamar<operacao>, nullptr, &funcao));
  exigir(anfitriao::napi_set_named_property(env, modulo, nome, funcao));
}

/** O Node solta o módulo com a última página, e o sistema ainda pode responder a um pedido de som que ela largou. */
void ficarNaMemoria() {
  HMODULE este;
  GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                     reinterpret_cast<const wchar_t*>(&ficarNaMemoria), &este);
}

}  // namespace

extern "C" __declspec(dllexport) int32_t node_api_module_get_api_version_v1() { return NAPI_VERSION; }

extern "C" __declspec(dllexport) napi_value napi_register_module_v1(napi_env env, napi_value modulo) {
  try {
    ficarNaMemoria();
    exigir(anfitriao::napi_set_instance_data(
        env, new Pagina, [](napi_env, void* pagina, void*) { delete static_cast<Pagina*>(pagina); }, nullptr));
    oferecer<start>(env, modulo, "start");
    oferecer<stop>(env, modulo, "stop");
    oferecer<pidForWindowId>(env, modulo, "pidForWindowId");
    oferecer<fullscreenApps>(env, modulo, "fullscreenApps");
    oferecer<gameWindows>(env, modulo, "gameWindows");
    oferecer<processModules>(env, modulo, "processModules");
    oferecer<windowTitlesOf>(env, modulo, "windowTitlesOf");
  } catch (const std::exception& erro) {
    anfitriao::napi_throw_error(env, nullptr, erro.what());
  }
  return modulo;
}
