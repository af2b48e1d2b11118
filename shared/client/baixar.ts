import { ErroApi } from './api.ts';

const LARGAR_DEPOIS_MS = 60_000;

function salvar(endereco: string, nome: string): void {
  const link = document.createElement('a');
  link.href = endereco;
  link.download = nome || 'arquivo';
  document.body.append(link);
  link.click();
  link.remove();
}

/** Busca um arquivo e o entrega ao navegador. Só assim uma recusa chega à página, com o texto do servidor. */
export async function buscarESalvar(
  endereco: string,
  nome: string,
  { token, recusa }: { token: string | null; recusa: (status: number) => string },
): Promise<void> {
  const resposta = await fetch(endereco, { headers: token ? { Authorization: `Bearer ${token}` } : {} });
  if (!resposta.ok) {
    const corpo = await resposta.json().catch(() => null);
    throw new ErroApi(corpo?.erro ?? recusa(resposta.status), resposta.status, corpo);
  }
  const local = URL.createObjectURL(await resposta.blob());
  salvar(local, nome);
  setTimeout(() => URL.revokeObjectURL(local), LARGAR_DEPOIS_MS);
}

/** Entrega um arquivo ao navegador. Com o cookie ele se baixa sozinho; com um token, a página o busca antes. */
export async function baixarAnexo(url: string, nome: string, token: string | null): Promise<void> {
  if (/^(blob|data):/.test(url)) return salvar(url, nome);
  const endereco = `${url}${url.includes('?') ? '&' : '?'}baixar=1`;
  if (!token) return salvar(endereco, nome);
  await buscarESalvar(endereco, nome, { token, recusa: (status) => `Não consegui baixar (${status}).` });
}
