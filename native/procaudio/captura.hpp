#pragma once
#include <windows.h>
#include <audioclient.h>
#include <cstdint>
#include <functional>
#include <future>
#include <mutex>
#include <thread>
#include <vector>
#include "evento.hpp"

struct Formato {
  DWORD amostrasPorSegundo;
  WORD canais;
};

/** Liga um sinal ao sumir. */
struct Aviso {
  const Evento& sinal;
  ~Aviso() { SetEvent(sinal); }
};

/**
 * O som de um processo, ouvido numa thread própria enquanto este objeto existe. Ele se junta aqui até alguém o tomar:
 * quem se atrasa recebe um bloco maior, e quem se atrasa demais perde o mais antigo, para não ficar atrás da imagem.
 */
class Captura {
 public:
  /** Espera o sistema aceitar, e lança quando ele recusa. `aoTerSom` é chamada na outra thread, e não pode esperar. */
  Captura(DWORD pid, Formato formato, std::function<void()> aoTerSom);

  /** Quadros inteiros, de 16 bits, os canais alternados. */
  std::vector<int16_t> tomar();

 private:
  void ouvir(std::promise<HRESULT> abertura);
  HRESULT capturar(const std::function<void()>& aoAbrir);
  HRESULT recolher(IAudioCaptureClient& leitor);
  void guardar(const int16_t* amostras, size_t quantas);

  const DWORD pid;
  const Formato formato;
  const std::function<void()> aoTerSom;
  const Evento parar{true};
  std::mutex tranca;
  std::vector<int16_t> guardadas;
  // Por último, e nesta ordem: ao sumir, manda a thread parar e espera por ela, que usa tudo o que está acima. Um
  // `std::stop_callback` diria o mesmo, mas neste compilador ele às vezes espera para sempre pelo próprio fim.
  std::jthread thread;
  const Aviso mandarParar{parar};
};
