#pragma once
#include <windows.h>
#include <audioclient.h>

/**
 * Pede ao Windows o som de um processo e dos que ele abriu, e espera a resposta ou `parar`. Existe desde o Windows 10
 * de 2020.
 */
HRESULT pedirSomDoProcesso(DWORD pid, HANDLE parar, IAudioClient** cliente);
