import { computedWithControl } from '@vueuse/core'
import { readCanvasTokenColor, useDocumentThemeRevision } from '@/components/chart/chart-theme'

/** A node is a solid core in a translucent disk. */
export interface Accent {
  core: string
  disk: string
}

export type MemoryGraphTheme = ReturnType<typeof readTheme>

const accentOf = (name: string, core: string, disk: string): Accent => ({
  core: readCanvasTokenColor(`--accent-${name}`, core),
  disk: readCanvasTokenColor(`--accent-${name}-border`, disk),
})

const readTheme = () => ({
  line: readCanvasTokenColor('--faint-foreground', '#d4d4d8'),
  fallback: accentOf('gray', '#5f5e59', '#d4d3cf'),
  palette: [
    accentOf('blue', '#2383e2', '#b6d4f3'),
    accentOf('green', '#448361', '#bed9c9'),
    accentOf('teal', '#2c8b9e', '#b0dbe4'),
    accentOf('orange', '#d9730d', '#eaccb2'),
    accentOf('pink', '#c14c8a', '#eac4d5'),
    accentOf('red', '#cd3c3a', '#f0c5be'),
    accentOf('yellow', '#cb912f', '#e8d497'),
    accentOf('purple', '#9065b0', '#dbc8e8'),
  ],
  tooltip: readCanvasTokenColor('--tooltip', '#18181b'),
  tooltipForeground: readCanvasTokenColor('--tooltip-foreground', '#fafafa'),
  label: readCanvasTokenColor('--foreground', '#18181b'),
  fontFamily: getComputedStyle(document.body).fontFamily || 'inherit',
})

export const useMemoryGraphTheme = () => computedWithControl(useDocumentThemeRevision(), readTheme)
