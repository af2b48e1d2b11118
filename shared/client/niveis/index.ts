export * from './experiencia.ts';
export * from './fundos.ts';
