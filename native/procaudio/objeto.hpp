#pragma once
#include <unknwn.h>
#include <atomic>

/** Um objeto que o sistema também guarda: some com o último dono, e nasce com um. */
template <class... Faces>
class Objeto : public Faces... {
 public:
  STDMETHODIMP_(ULONG) AddRef() override { return ++donos; }
  STDMETHODIMP_(ULONG) Release() override {
    const ULONG restam = --donos;
    if (restam == 0) delete this;
    return restam;
  }

 protected:
  virtual ~Objeto() = default;

 private:
  std::atomic<ULONG> donos{1};
};
