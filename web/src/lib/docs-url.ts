/**
 * Documentation address, fixed at build time; an empty setting also takes the default.
 */
export const DOCS_URL: string = import.meta.env.VITE_DOCS_URL || 'https://tavro.example.com/docs'
