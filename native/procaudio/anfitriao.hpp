#pragma once
#define NAPI_VERSION 8
#include <node_api.h>
#include <windows.h>

/**
 * As funções do Node, tiradas do programa que carregou o módulo. Ligadas pelo nome `node.exe` elas faltariam no
 * aplicativo, que tem outro.
 */
namespace anfitriao {

template <class Funcao>
Funcao achar(const char* nome) {
  return reinterpret_cast<Funcao>(reinterpret_cast<void*>(GetProcAddress(GetModuleHandleW(nullptr), nome)));
}

#define DO_ANFITRIAO(nome) inline const auto nome = achar<decltype(&::nome)>(#nome)
DO_ANFITRIAO(napi_add_env_cleanup_hook);
DO_ANFITRIAO(napi_call_function);
DO_ANFITRIAO(napi_call_threadsafe_function);
DO_ANFITRIAO(napi_create_array_with_length);
DO_ANFITRIAO(napi_create_arraybuffer);
DO_ANFITRIAO(napi_create_function);
DO_ANFITRIAO(napi_create_int32);
DO_ANFITRIAO(napi_create_object);
DO_ANFITRIAO(napi_create_string_utf16);
DO_ANFITRIAO(napi_create_threadsafe_function);
DO_ANFITRIAO(napi_create_typedarray);
DO_ANFITRIAO(napi_create_uint32);
DO_ANFITRIAO(napi_get_boolean);
DO_ANFITRIAO(napi_get_cb_info);
DO_ANFITRIAO(napi_get_instance_data);
DO_ANFITRIAO(napi_get_named_property);
DO_ANFITRIAO(napi_get_undefined);
DO_ANFITRIAO(napi_get_value_bool);
DO_ANFITRIAO(napi_get_value_string_utf16);
DO_ANFITRIAO(napi_get_value_uint32);
DO_ANFITRIAO(napi_release_threadsafe_function);
DO_ANFITRIAO(napi_remove_env_cleanup_hook);
DO_ANFITRIAO(napi_set_element);
DO_ANFITRIAO(napi_set_instance_data);
DO_ANFITRIAO(napi_set_named_property);
DO_ANFITRIAO(napi_throw_error);
#undef DO_ANFITRIAO

}  // namespace anfitriao
