/** The glyph and colour that stand for a file's type. Its language ids are the icon theme's, not the editor's. */
import setiTheme from './seti-theme.json'

type Table = Record<string, string>
/**
 * The tables lead to keys of iconDefinitions, and file is the key for a name that matches nothing.
 */
type Associations = { file: string; fileNames: Table; fileExtensions: Table; languageIds: Table }
type IconTheme = Associations & {
  iconDefinitions: Record<string, { fontCharacter: string; fontColor?: string }>
  light: Associations
}

const theme: IconTheme = setiTheme

/**
 * Turns a list by language into a lookup by name: { json: 'json json5' } gives json → json and
 * json5 → json. A name listed twice would belong to the later language.
 */
const byName = (namesByLanguage: Table) =>
  new Map(
    Object.entries(namesByLanguage).flatMap(([language, names]) =>
      names.split(' ').map((name) => [name, language] as const),
    ),
  )

/**
 * Compared with the whole name, in lower case.
 */
const FILENAME_LANGUAGE = byName({
  dockerfile: 'dockerfile containerfile',
  makefile: 'makefile gnumakefile',
  dockercompose: 'docker-compose.yml docker-compose.yaml compose.yml compose.yaml',
})

/**
 * Extensions are written without their dot.
 */
const EXTENSION_LANGUAGE = byName({
  markdown: 'md markdown mdown mkd mdx',
  typescript: 'ts mts cts',
  typescriptreact: 'tsx',
  javascript: 'js mjs cjs',
  javascriptreact: 'jsx',
  json: 'json json5',
  jsonc: 'jsonc',
  jsonl: 'jsonl ndjson',
  yaml: 'yaml yml',
  xml: 'xml xaml',
  html: 'xhtml html htm',
  go: 'go',
  python: 'py pyw pyi',
  ruby: 'rb rake gemspec',
  rust: 'rs',
  java: 'java',
  c: 'c',
  cpp: 'cpp cc cxx c++',
  csharp: 'cs',
  css: 'css',
  scss: 'scss',
  less: 'less',
  php: 'php',
  swift: 'swift',
  lua: 'lua',
  sql: 'sql',
  properties: 'ini cfg conf properties',
  dart: 'dart',
  julia: 'jl',
  shellscript: 'sh bash zsh fish ksh',
  powershell: 'ps1 psm1 psd1',
  bat: 'bat cmd',
  clojure: 'clj cljs cljc',
  coffeescript: 'coffee',
  fsharp: 'fs fsi fsx',
  'objective-c': 'm',
  'objective-cpp': 'mm',
  tex: 'tex sty',
  latex: 'latex',
  kotlin: 'kt kts',
  groovy: 'groovy gvy',
  gradle: 'gradle',
  vue: 'vue',
  svelte: 'svelte',
  vala: 'vala',
  handlebars: 'hbs handlebars',
  jade: 'jade pug',
  elixir: 'ex exs',
  elm: 'elm',
  haskell: 'hs lhs',
  bicep: 'bicep',
  razor: 'razor cshtml',
})

/** An entry of the table's own: a file may be called "constructor". */
const own = (table: Table | undefined, key: string) =>
  table && Object.hasOwn(table, key) ? table[key] : undefined

/** The language of a file by its name, which has to be in lower case. */
export function languageFor(name: string): string | undefined {
  // Whole names come before extensions, or "docker-compose.yml" would count as yaml.
  if (FILENAME_LANGUAGE.has(name)) return FILENAME_LANGUAGE.get(name)
  // Here the part after the dot is a variant and not a type: "dockerfile.dev" must not be looked
  // up as "dev".
  if (name.startsWith('dockerfile.')) return 'dockerfile'
  if (name === '.env' || name.startsWith('.env.')) return 'dotenv'
  // Without a dot lastIndexOf gives -1, so the slice starts at 0 and the whole name is looked up.
  // That is how a file called "go" gets the Go icon.
  return EXTENSION_LANGUAGE.get(name.slice(name.lastIndexOf('.') + 1))
}

/** Longest first: "tar.gz", then "gz". */
export function extensionCandidates(name: string): string[] {
  // What stands before the first dot is no extension: "main.tf.json" gives "tf.json" and "json",
  // but "tf.json" gives just "json". A name without a dot gives no candidates.
  const parts = name.split('.').slice(1)
  return parts.map((_part, index) => parts.slice(index).join('.'))
}

/**
 * Expects a name in lower case. The whole name is tried first, then the extensions from long to
 * short, then the language, and last the default icon.
 */
export function iconKey(name: string, light?: Associations): string {
  // The light table is asked first, and the base table fills its gaps within the same step, so a
  // light surface changes the variant and not the order of matching.
  const find = (table: Exclude<keyof Associations, 'file'>, key: string) =>
    own(light?.[table], key) ?? own(theme[table], key)
  return (
    find('fileNames', name) ??
    extensionCandidates(name)
      .map((extension) => find('fileExtensions', extension))
      .find(Boolean) ??
    find('languageIds', languageFor(name) ?? '') ??
    (light ?? theme).file
  )
}

/** The theme writes a character as in a style sheet: "\E001". */
export function glyph(fontCharacter: string): string {
  // Drops the leading backslash and reads the rest as hexadecimal: "\E001" becomes 57345.
  const codePoint = Number.parseInt(fontCharacter.replace(/^\\+/, ''), 16)
  // NaN fails both comparisons and gives an empty text. The upper bound is needed because
  // fromCodePoint throws above it.
  return codePoint >= 0 && codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : ''
}

/**
 * The base tables serve dark surfaces, so the light ones are passed along only when isDark is
 * false.
 */
export function resolveFileIcon(filename: string | undefined, isDark: boolean) {
  const key = iconKey(filename?.toLowerCase() ?? '', isDark ? undefined : theme.light)
  // A key without a definition falls back to the default icon. If that is missing too, the
  // character is empty and the colour is that of the surrounding text.
  const definition = theme.iconDefinitions[key] ?? theme.iconDefinitions[theme.file]
  return { char: glyph(definition?.fontCharacter ?? ''), color: definition?.fontColor ?? 'currentColor' }
}
