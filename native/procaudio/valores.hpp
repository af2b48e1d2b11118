#pragma once
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>
#include "anfitriao.hpp"

/** Os valores de JavaScript, lidos e feitos. O que não é do tipo esperado lança, e `chamar` o devolve à página. */
namespace valores {

inline void exigir(napi_status estado, const char* recado = "O Node recusou um valor.") {
  if (estado != napi_ok) throw std::runtime_error(recado);
}

inline uint32_t numero(napi_env env, napi_value valor, const char* recado) {
  uint32_t lido = 0;
  exigir(anfitriao::napi_get_value_uint32(env, valor, &lido), recado);
  return lido;
}

inline bool booleano(napi_env env, napi_value valor, const char* recado) {
  bool lido = false;
  exigir(anfitriao::napi_get_value_bool(env, valor, &lido), recado);
  return lido;
}

inline std::wstring texto(napi_env env, napi_value valor, const char* recado) {
  size_t tamanho = 0;
  exigir(anfitriao::napi_get_value_string_utf16(env, valor, nullptr, 0, &tamanho), recado);
  std::wstring lido(tamanho, L'\0');
  // Ele escreve também o zero do fim, que já está lá.
  exigir(anfitriao::napi_get_value_string_utf16(env, valor, reinterpret_cast<char16_t*>(lido.data()), tamanho + 1,
                                                &tamanho));
  return lido;
}

inline napi_value campo(napi_env env, napi_value objeto, const char* nome) {
  napi_value valor;
  exigir(anfitriao::napi_get_named_property(env, objeto, nome, &valor));
  return valor;
}

inline napi_value criar(napi_env env, DWORD numero) {
  napi_value valor;
  exigir(anfitriao::napi_create_uint32(env, numero, &valor));
  return valor;
}

inline napi_value criar(napi_env env, LONG numero) {
  napi_value valor;
  exigir(anfitriao::napi_create_int32(env, numero, &valor));
  return valor;
}

inline napi_value criar(napi_env env, bool sim) {
  napi_value valor;
  exigir(anfitriao::napi_get_boolean(env, sim, &valor));
  return valor;
}

inline napi_value criar(napi_env env, const std::wstring& texto) {
  napi_value valor;
  exigir(anfitriao::napi_create_string_utf16(env, reinterpret_cast<const char16_t*>(texto.data()), texto.size(),
                                             &valor));
  return valor;
}

inline napi_value objeto(napi_env env, std::initializer_list<std::pair<const char*, napi_value>> campos) {
  napi_value valor;
  exigir(anfitriao::napi_create_object(env, &valor));
  for (const auto& [nome, dado] : campos) exigir(anfitriao::napi_set_named_property(env, valor, nome, dado));
  return valor;
}

inline napi_value criar(napi_env env, const RECT& area) {
  return objeto(env, {{"left", criar(env, area.left)},
                      {"top", criar(env, area.top)},
                      {"right", criar(env, area.right)},
                      {"bottom", criar(env, area.bottom)}});
}

template <class Item, class Fazer>
napi_value lista(napi_env env, const std::vector<Item>& itens, Fazer fazer) {
  napi_value valor;
  exigir(anfitriao::napi_create_array_with_length(env, itens.size(), &valor));
  for (uint32_t i = 0; i < itens.size(); i++) {
    exigir(anfitriao::napi_set_element(env, valor, i, fazer(itens[i])));
  }
  return valor;
}

inline napi_value criar(napi_env env, const std::vector<std::wstring>& textos) {
  return lista(env, textos, [env](const std::wstring& texto) { return criar(env, texto); });
}

}  // namespace valores
