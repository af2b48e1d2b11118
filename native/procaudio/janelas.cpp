#include "janelas.hpp"
#include <dwmapi.h>
#include <tlhelp32.h>
#include <algorithm>
#include <map>

namespace {

/** Enquanto existe, as medidas vêm em pixels da tela, qualquer que seja a escala que o programa diz entender. */
class EmPixelsDaTela {
 public:
  EmPixelsDaTela() : antes(SetThreadDpiAwarenessContext(DPI_AWARENESS_CONTEXT_PER_MONITOR_AWARE_V2)) {}
  ~EmPixelsDaTela() { SetThreadDpiAwarenessContext(antes); }
  EmPixelsDaTela(const EmPixelsDaTela&) = delete;
  EmPixelsDaTela& operator=(const EmPixelsDaTela&) = delete;

 private:
  DPI_AWARENESS_CONTEXT antes;
};

std::vector<HWND> todasAsJanelas() {
  std::vector<HWND> janelas;
  EnumWindows(
      [](HWND janela, LPARAM lista) -> BOOL {
        reinterpret_cast<std::vector<HWND>*>(lista)->push_back(janela);
        return TRUE;
      },
      reinterpret_cast<LPARAM>(&janelas));
  return janelas;
}

/** Lê o título sem falar com o programa, que pode estar travado. */
std::wstring tituloDe(HWND janela) {
  wchar_t titulo[512];
  return {titulo, static_cast<size_t>(InternalGetWindowText(janela, titulo, std::size(titulo)))};
}

std::wstring classeDe(HWND janela) {
  wchar_t classe[257];
  return {classe, static_cast<size_t>(GetClassNameW(janela, classe, std::size(classe)))};
}

std::wstring caminhoDoPrograma(DWORD pid) {
  const HANDLE processo = OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, pid);
  if (!processo) return {};
  std::wstring caminho(32'768, L'\0');
  DWORD tamanho = caminho.size();
  if (!QueryFullProcessImageNameW(processo, 0, caminho.data(), &tamanho)) tamanho = 0;
  CloseHandle(processo);
  caminho.resize(tamanho);
  caminho.shrink_to_fit();
  return caminho;
}

/** Um programa tem muitas janelas: cada um é perguntado uma vez. */
class Programas {
 public:
  const std::wstring& caminho(DWORD pid) {
    const auto [achado, novo] = caminhos.try_emplace(pid);
    if (novo) achado->second = caminhoDoPrograma(pid);
    return achado->second;
  }

 private:
  std::map<DWORD, std::wstring> caminhos;
};

bool iguais(const std::wstring& um, const std::wstring& outro) {
  return CompareStringOrdinal(um.data(), um.size(), outro.data(), outro.size(), TRUE) == CSTR_EQUAL;
}

std::wstring nomeDoArquivo(const std::wstring& caminho) { return caminho.substr(caminho.find_last_of(L'\\') + 1); }

/** O sistema esconde assim as janelas dos aplicativos suspensos e das outras áreas de trabalho. */
bool encoberta(HWND janela) {
  DWORD motivo = 0;
  return SUCCEEDED(DwmGetWindowAttribute(janela, DWMWA_CLOAKED, &motivo, sizeof motivo)) && motivo != 0;
}

/** Uma janela maximizada também cobre o monitor que não tem barra de tarefas, mas continua com a moldura. */
bool cobreOMonitor(HWND janela, const RECT& area, const RECT& monitor) {
  const bool comMoldura = (GetWindowLongPtrW(janela, GWL_STYLE) & WS_CAPTION) == WS_CAPTION;
  return !IsIconic(janela) && !(IsZoomed(janela) && comMoldura) && area.left <= monitor.left &&
         area.top <= monitor.top && area.right >= monitor.right && area.bottom >= monitor.bottom && !encoberta(janela);
}

Janela descrever(HWND janela, Programas& programas) {
  Janela dela{};
  dela.pid = donoDaJanela(janela);
  dela.exe = programas.caminho(dela.pid);
  dela.titulo = tituloDe(janela);
  dela.classe = classeDe(janela);
  dela.naFrente = janela == GetForegroundWindow();
  dela.minimizada = IsIconic(janela);
  GetWindowRect(janela, &dela.area);
  MONITORINFO monitor{};
  monitor.cbSize = sizeof monitor;
  GetMonitorInfoW(MonitorFromWindow(janela, MONITOR_DEFAULTTONEAREST), &monitor);
  dela.monitor = monitor.rcMonitor;
  dela.telaCheia = cobreOMonitor(janela, dela.area, dela.monitor);
  return dela;
}

/** A área de trabalho, e o que se desenha por cima dos programas sem receber o mouse nem o teclado. */
bool enfeita(HWND janela) {
  const LONG_PTR estilo = GetWindowLongPtrW(janela, GWL_EXSTYLE);
  if (estilo & (WS_EX_TRANSPARENT | WS_EX_NOACTIVATE)) return true;
  const std::wstring classe = classeDe(janela);
  return janela == GetShellWindow() || classe == L"Progman" || classe == L"WorkerW";
}

}  // namespace

DWORD donoDaJanela(HWND janela) {
  DWORD moldura = 0;
  GetWindowThreadProcessId(janela, &moldura);
  if (classeDe(janela) != L"ApplicationFrameWindow") return moldura;
  // Os aplicativos da loja aparecem na moldura de outro processo: o deles é o de dentro.
  struct Busca {
    DWORD moldura;
    DWORD dentro;
  } busca{moldura, moldura};
  EnumChildWindows(
      janela,
      [](HWND filha, LPARAM dado) -> BOOL {
        auto& busca = *reinterpret_cast<Busca*>(dado);
        GetWindowThreadProcessId(filha, &busca.dentro);
        return busca.dentro == busca.moldura;
      },
      reinterpret_cast<LPARAM>(&busca));
  return busca.dentro;
}

std::vector<Janela> janelasAbertas() {
  const EmPixelsDaTela pixels;
  Programas programas;
  std::vector<Janela> abertas;
  for (const HWND janela : todasAsJanelas()) {
    if (IsWindowVisible(janela)) abertas.push_back(descrever(janela, programas));
  }
  return abertas;
}

std::vector<Janela> janelasEmTelaCheia() {
  const EmPixelsDaTela pixels;
  Programas programas;
  const std::wstring esteAplicativo = programas.caminho(GetCurrentProcessId());
  std::vector<Janela> cheias;
  for (const HWND janela : todasAsJanelas()) {
    if (!IsWindowVisible(janela) || enfeita(janela)) continue;
    Janela esta = descrever(janela, programas);
    if (!esta.telaCheia || iguais(esta.exe, esteAplicativo)) continue;
    const bool repetida = std::any_of(cheias.begin(), cheias.end(), [&](const Janela& outra) {
      return outra.pid == esta.pid && EqualRect(&outra.monitor, &esta.monitor);
    });
    if (!repetida) cheias.push_back(std::move(esta));
  }
  return cheias;
}

std::vector<std::wstring> modulosDoProcesso(DWORD pid) {
  // Para o sistema, 0 seria este processo.
  if (pid == 0) return {};
  HANDLE retrato = INVALID_HANDLE_VALUE;
  // Enquanto o processo ainda carrega módulos, o retrato sai errado e o sistema manda tentar de novo.
  for (int tentativa = 0; tentativa < 5 && retrato == INVALID_HANDLE_VALUE; tentativa++) {
    retrato = CreateToolhelp32Snapshot(TH32CS_SNAPMODULE | TH32CS_SNAPMODULE32, pid);
    if (retrato == INVALID_HANDLE_VALUE && GetLastError() != ERROR_BAD_LENGTH) return {};
  }
  if (retrato == INVALID_HANDLE_VALUE) return {};
  std::vector<std::wstring> nomes;
  MODULEENTRY32W modulo{};
  modulo.dwSize = sizeof modulo;
  for (BOOL ha = Module32FirstW(retrato, &modulo); ha; ha = Module32NextW(retrato, &modulo)) {
    nomes.emplace_back(modulo.szModule);
  }
  CloseHandle(retrato);
  return nomes;
}

std::vector<std::wstring> titulosDoPrograma(const std::wstring& exe) {
  Programas programas;
  std::vector<std::wstring> titulos;
  for (const HWND janela : todasAsJanelas()) {
    std::wstring titulo = tituloDe(janela);
    if (titulo.empty()) continue;
    DWORD pid = 0;
    GetWindowThreadProcessId(janela, &pid);
    if (iguais(nomeDoArquivo(programas.caminho(pid)), exe)) titulos.push_back(std::move(titulo));
  }
  return titulos;
}
