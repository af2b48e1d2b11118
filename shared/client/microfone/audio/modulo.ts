import modulo from '@jitsi/rnnoise-wasm/dist/rnnoise.wasm';

// O fio de áudio não busca nada: o filtro chega a ele como texto, num programa carregado antes do processador.
Object.assign(globalThis, { rnnoiseEmBase64: modulo });
