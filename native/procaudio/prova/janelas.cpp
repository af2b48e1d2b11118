// Um programa com janelas de todo tipo, para o módulo achar. Com um argumento, mora na moldura do primeiro, como os
// aplicativos da loja.
#include <windows.h>

static HWND abrir(const wchar_t* classe, const wchar_t* titulo, DWORD estilo, RECT area, DWORD alem = 0,
                  HWND dona = nullptr) {
  WNDCLASSW registro{};
  registro.lpfnWndProc = DefWindowProcW;
  registro.lpszClassName = classe;
  RegisterClassW(&registro);
  return CreateWindowExW(alem, classe, titulo, estilo, area.left, area.top, area.right - area.left,
                         area.bottom - area.top, dona, nullptr, nullptr, nullptr);
}

int main(int quantos, char**) {
  constexpr wchar_t MOLDURA[] = L"ApplicationFrameWindow";
  const RECT janela{50, 60, 450, 360};
  const RECT tela{0, 0, GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN)};
  if (quantos > 1) {
    abrir(L"DeDentro", L"De dentro", WS_CHILD | WS_VISIBLE, {0, 0, 10, 10}, 0, FindWindowW(MOLDURA, nullptr));
  } else {
    abrir(L"Escondida", L"Artista - Canção", WS_OVERLAPPEDWINDOW, janela);
    abrir(MOLDURA, L"Da loja", WS_OVERLAPPEDWINDOW | WS_VISIBLE, janela);
    abrir(L"Guardada", L"Guardada", WS_OVERLAPPEDWINDOW | WS_VISIBLE | WS_MINIMIZE, janela);
    // Como num monitor sem barra de tarefas. Sem quem arrume as janelas, o sistema não a aumentaria.
    const HWND maximizada = abrir(L"Maximizada", L"Maximizada", WS_OVERLAPPEDWINDOW | WS_VISIBLE, tela);
    SetWindowLongPtrW(maximizada, GWL_STYLE, GetWindowLongPtrW(maximizada, GWL_STYLE) | WS_MAXIMIZE);
    abrir(L"Cheia", L"Jogo em tela cheia", WS_POPUP | WS_VISIBLE, tela);
    abrir(L"Enfeite", L"Por cima de tudo", WS_POPUP | WS_VISIBLE, tela, WS_EX_TRANSPARENT | WS_EX_LAYERED);
    SetForegroundWindow(abrir(L"UnrealWindow", L"Jogo – ação", WS_OVERLAPPEDWINDOW | WS_VISIBLE, janela));
  }
  MSG recado;
  while (GetMessageW(&recado, nullptr, 0, 0) > 0) DispatchMessageW(&recado);
}
