/** Gives the editor the grammars and themes that the chat's code blocks use, each loaded when first named. */
import { shikiToMonaco } from '@shikijs/monaco'
import { createHighlighterCore, type HighlighterCore } from 'shiki/core'
import { createOnigurumaEngine } from 'shiki/engine/oniguruma'
import { bundledLanguages } from 'shiki/langs'
import { bundledThemes } from 'shiki/themes'
import { languageConfiguration } from './language-configuration'
import { monaco } from './monaco'

/** Longer lines stay plain: colouring one would hold up typing. */
const MAX_COLOURED_LINE = 5_000
/** The time limit for one line. After the usual half second, a busy computer would colour all below it wrongly. */
const MAX_MS_FOR_LINE = 5_000

let creation: Promise<HighlighterCore> | undefined
let wantedTheme = ''
let setTheme = monaco.editor.setTheme
const knownLanguages = new Set(['plaintext'])

/** The editor has a highlighter of its own, since the theme that is set is part of a highlighter's state. */
function getHighlighter() {
  creation ??= createHighlighterCore({ engine: createOnigurumaEngine(import('shiki/wasm')) }).catch(
    (error: unknown) => {
      creation = undefined
      throw error
    },
  )
  return creation
}

// The first editor would wait for it, and lose what is typed meanwhile. A failure is told by whoever needs it.
getHighlighter().catch(() => {})

/** Registers everything that the highlighter has loaded with the editor. */
function connect(highlighter: HighlighterCore) {
  // The bridge wraps the functions of what it is given; with a copy each time, the wrappers don't pile up.
  const api = { ...monaco, editor: { ...monaco.editor } }
  shikiToMonaco(highlighter, api, {
    tokenizeMaxLineLength: MAX_COLOURED_LINE,
    tokenizeTimeLimit: MAX_MS_FOR_LINE,
  })
  setTheme = api.editor.setTheme
  if (highlighter.getLoadedThemes().includes(wantedTheme)) setTheme(wantedTheme)
}

const bundled = <Loader>(table: Record<string, Loader>, name: string) =>
  Object.hasOwn(table, name) ? table[name] : undefined

/** Sets the theme of all editors of the page. Without it an editor still works, in the widget's own colours. */
export async function applyEditorTheme(name: string, isDark: boolean) {
  wantedTheme = name
  try {
    const highlighter = await getHighlighter()
    if (highlighter.getLoadedThemes().includes(name)) {
      if (wantedTheme === name) setTheme(name)
      return
    }
    const theme = bundled(bundledThemes, name)
    if (!theme) throw new Error(`"${name}" is not a bundled theme`)
    await highlighter.loadTheme(theme)
    connect(highlighter)
  } catch (error) {
    console.warn('[code-editor] loading the theme failed', error)
    monaco.editor.setTheme(isDark ? 'vs-dark' : 'vs')
  }
}

/** Registers a language. Its id can be used at once; the colours follow. */
export function prepareLanguage(id: string): string {
  if (knownLanguages.has(id)) return id
  knownLanguages.add(id)
  monaco.languages.register({ id })
  monaco.languages.setLanguageConfiguration(id, languageConfiguration(id))
  loadGrammar(id).catch((error: unknown) => {
    knownLanguages.delete(id)
    console.warn(`[code-editor] loading the grammar of ${id} failed`, error)
  })
  return id
}

async function loadGrammar(id: string) {
  const grammar = bundled(bundledLanguages, id)
  if (!grammar) return
  const highlighter = await getHighlighter()
  await highlighter.loadLanguage(grammar)
  // Without a theme, the grammar is registered together with the first one.
  if (highlighter.getLoadedThemes().length > 0) connect(highlighter)
}
