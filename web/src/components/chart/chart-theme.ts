/** The design tokens in a form that a canvas can draw with. */
import { computedWithControl } from '@vueuse/core'
import { readonly, type Ref, ref } from 'vue'
import { computedTokenColor, pixelOf } from '@/utils/theme-color'

export type ChartTheme = {
  bar: string
  barMuted: string
  /** Axis and grid lines. */
  line: string
  /** What separates the slices of a pie. */
  surface: string
  text: string
  series: string[]
  pie: string[]
  fontFamily: string
}

let revision: Ref<number> | undefined

/** Counts up whenever the colour mode, the palette or the font changes. */
export function useDocumentThemeRevision(): Readonly<Ref<number>> {
  if (!revision) {
    const counter = ref(0)
    revision = counter
    if (typeof MutationObserver !== 'undefined') {
      const attributeFilter = ['class', 'data-color-scheme', 'style']
      new MutationObserver(() => counter.value++).observe(document.documentElement, { attributeFilter })
    }
  }
  return readonly(revision)
}

/** Any colour as rgb or rgba. The charts can't lighten an `oklch()` colour, and paint a hovered bar transparent. */
export function rasterizeCanvasColor(color: string): string {
  try {
    const pixel = color && pixelOf(color)
    if (!pixel) return color
    const [red, green, blue, alpha = 255] = pixel
    const channels = `${red}, ${green}, ${blue}`
    return alpha === 255 ? `rgb(${channels})` : `rgba(${channels}, ${(alpha / 255).toFixed(3)})`
  } catch {
    // Some privacy settings forbid reading a canvas; the colour still paints.
    return color
  }
}

/** The current colour of a token such as `--foreground`. */
export function readCanvasTokenColor(token: string, fallback: string): string {
  return rasterizeCanvasColor(computedTokenColor(token)) || fallback
}

function readChartTheme(): ChartTheme {
  const bar = readCanvasTokenColor('--foreground', '#18181b')
  const barMuted = readCanvasTokenColor('--muted-foreground', '#a1a1aa')
  const ring = readCanvasTokenColor('--ring', '#71717a')
  const line = readCanvasTokenColor('--border', '#e4e4e7')
  return {
    bar,
    barMuted,
    line,
    surface: readCanvasTokenColor('--card', '#ffffff'),
    text: barMuted,
    series: [bar, barMuted, ring, line],
    pie: [bar, barMuted, line],
    fontFamily: getComputedStyle(document.body).fontFamily || 'inherit',
  }
}

export const useChartTheme = (): Readonly<Ref<ChartTheme>> =>
  computedWithControl(useDocumentThemeRevision(), readChartTheme)
