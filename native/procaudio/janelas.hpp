#pragma once
#include <windows.h>
#include <string>
#include <vector>

struct Janela {
  DWORD pid;
  std::wstring exe;
  std::wstring titulo;
  std::wstring classe;
  bool telaCheia;
  bool naFrente;
  bool minimizada;
  RECT area;
  RECT monitor;
};

/** As que se podem ver ou restaurar, da de cima para a de baixo. */
std::vector<Janela> janelasAbertas();

/** Uma por programa e monitor, da de cima para a de baixo; nunca as deste aplicativo, nem as que só enfeitam a tela. */
std::vector<Janela> janelasEmTelaCheia();

/** 0 quando ela não existe mais. */
DWORD donoDaJanela(HWND janela);

/** Os nomes dos arquivos carregados; nenhum quando o processo acabou ou não se deixa ver. */
std::vector<std::wstring> modulosDoProcesso(DWORD pid);

/** `exe` é só o nome do arquivo, em maiúsculas ou minúsculas. */
std::vector<std::wstring> titulosDoPrograma(const std::wstring& exe);
