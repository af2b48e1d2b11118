#pragma once
#include <windows.h>
#include <system_error>

/** Um sinal do sistema, que se fecha sozinho. */
class Evento {
 public:
  explicit Evento(bool ateApagar = false) : sinal(CreateEventW(nullptr, ateApagar, FALSE, nullptr)) {
    if (!sinal) throw std::system_error(static_cast<int>(GetLastError()), std::system_category());
  }
  ~Evento() { CloseHandle(sinal); }
  Evento(const Evento&) = delete;
  Evento& operator=(const Evento&) = delete;
  operator HANDLE() const { return sinal; }

 private:
  HANDLE sinal;
};
