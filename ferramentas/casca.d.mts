/**
 * Gives TypeScript callers the shell builder's type; its promise carries no value.
 */
export function construirCasca(opcoes: { site: string }): Promise<void>;
