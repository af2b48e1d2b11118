/**
 * Typed entry for TypeScript callers; `site` is required, `pasta` may be omitted.
 */
export declare function construirMesa(opcoes: { pasta?: string; site: string }): Promise<void>;
