/** The language that code editors and highlighters use for a file. */

const EXTENSIONS_BY_LANGUAGE = {
  javascript: 'js mjs cjs jsx',
  typescript: 'ts tsx mts cts',
  html: 'vue html htm',
  css: 'css',
  scss: 'scss',
  less: 'less',
  json: 'json jsonc',
  markdown: 'md markdown',
  xml: 'xml svg',
  yaml: 'yaml yml',
  ini: 'toml ini conf',
  shell: 'sh bash zsh fish',
  python: 'py',
  ruby: 'rb',
  go: 'go',
  rust: 'rs',
  java: 'java',
  kotlin: 'kt kts',
  swift: 'swift',
  c: 'c h',
  cpp: 'cpp cc cxx hpp',
  csharp: 'cs',
  php: 'php',
  r: 'r',
  sql: 'sql',
  graphql: 'graphql gql',
  dockerfile: 'dockerfile',
  makefile: 'makefile',
  lua: 'lua',
  perl: 'perl pl',
  scala: 'scala',
  groovy: 'groovy',
  dart: 'dart',
  elixir: 'elixir ex exs',
  clojure: 'clj',
  bat: 'bat cmd',
  powershell: 'ps1 psm1',
  hcl: 'tf hcl',
}

/**
 * Turns the table around: "js mjs cjs jsx" under `javascript` becomes four entries that lead to
 * it. List an extension under one language only, since a later entry would replace the earlier.
 */
export const EXTENSION_LANGUAGE_MAP: ReadonlyMap<string, string> = new Map(
  Object.entries(EXTENSIONS_BY_LANGUAGE).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension) => [extension, language] as const),
  ),
)

/** In lower case, without the dot; empty when there is none. */
export function getExtension(filename: string): string {
  const dot = filename.lastIndexOf('.')
  // A leading dot counts as well: ".env" gives "env", while "notes." gives an empty text.
  return dot < 0 ? '' : filename.slice(dot + 1).toLowerCase()
}

/**
 * Expects a name without directories. Whole names are tried first, because "Dockerfile" has no
 * extension and that of "Dockerfile.dev" is not in the map.
 */
export function getLanguageByFilename(filename: string): string {
  const name = filename.toLowerCase()
  if (name === 'dockerfile' || name.startsWith('dockerfile.')) return 'dockerfile'
  if (name === 'makefile') return 'makefile'
  return EXTENSION_LANGUAGE_MAP.get(getExtension(name)) ?? 'plaintext'
}
