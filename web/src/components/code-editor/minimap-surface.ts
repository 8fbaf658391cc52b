/**
 * The minimap and the ruler beside it are canvases, which no style sheet reaches: their background has to be written into
 * every theme.
 */
import type { editor } from 'monaco-editor/editor'
import { computedTokenColor, toHexColor } from '@/utils/theme-color'

type ThemeApi = { editor: Pick<typeof editor, 'defineTheme'> }

const recordedThemes = new Map<string, editor.IStandaloneThemeData>()
const surfaces = new Map<string, string>()
let defineTheme: typeof editor.defineTheme | undefined
let surface: string | undefined

const withSurface = (theme: editor.IStandaloneThemeData) =>
  surface
    ? {
        ...theme,
        colors: { ...theme.colors, 'minimap.background': surface, 'editorOverviewRuler.background': surface },
      }
    : theme

/** It outlives all editors. Made within a function of the first one, it would keep that editor's text in memory. */
const defineWithSurface: typeof editor.defineTheme = (name, theme) => {
  recordedThemes.set(name, theme)
  defineTheme!(name, withSurface(theme))
}

/** Has to run before the first theme is defined. */
export function installMinimapSurface(api: ThemeApi, mode: string, scheme: string) {
  if (!defineTheme) {
    defineTheme = api.editor.defineTheme
    api.editor.defineTheme = defineWithSurface
  }
  syncMinimapSurface(mode, scheme)
}

export function syncMinimapSurface(mode: string, scheme: string) {
  if (!defineTheme) return
  const measured = surfaceOf(mode, scheme)
  if (!measured || measured === surface) return
  surface = measured
  for (const [name, theme] of recordedThemes) defineTheme(name, withSurface(theme))
}

function surfaceOf(mode: string, scheme: string): string | undefined {
  const { classList, dataset } = document.documentElement
  // A colour that is measured while the page still shows the former ones must not be remembered.
  const isShown =
    classList.contains('dark') === (mode === 'dark') && (dataset.colorScheme ?? 'tavro') === scheme
  if (!isShown) return measureSurface()
  const key = `${mode}:${scheme}`
  const color = surfaces.get(key) ?? measureSurface()
  if (color) surfaces.set(key, color)
  return color
}

function measureSurface(): string | undefined {
  const color = computedTokenColor('--surface-editor')
  return color ? toHexColor(color) : undefined
}
