/** The design tokens in a form that a canvas can draw with. */
import { computedWithControl } from '@vueuse/core'
import { readonly, type Ref, ref } from 'vue'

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

let colorCanvas: CanvasRenderingContext2D | null | undefined

function useColorCanvas() {
  if (colorCanvas === undefined) {
    const canvas = Object.assign(document.createElement('canvas'), { width: 1, height: 1 })
    colorCanvas = canvas.getContext('2d', { willReadFrequently: true })
  }
  return colorCanvas
}

/** Any colour as rgb or rgba. The charts can't lighten an `oklch()` colour, and paint a hovered bar transparent. */
export function rasterizeCanvasColor(color: string): string {
  try {
    const context = useColorCanvas()
    if (!color || !context) return color
    context.clearRect(0, 0, 1, 1)
    // An unreadable colour leaves the fill as it was: black, not the colour before it.
    context.fillStyle = '#000'
    context.fillStyle = color
    context.fillRect(0, 0, 1, 1)
    const [red, green, blue, alpha = 255] = context.getImageData(0, 0, 1, 1).data
    const channels = `${red}, ${green}, ${blue}`
    return alpha === 255 ? `rgb(${channels})` : `rgba(${channels}, ${(alpha / 255).toFixed(3)})`
  } catch {
    // Some privacy settings forbid reading a canvas; the colour still paints.
    return color
  }
}

/** The current colour of a token such as `--foreground`. */
export function readCanvasTokenColor(token: string, fallback: string): string {
  const probe = document.createElement('span')
  probe.style.display = 'none'
  probe.style.color = `var(${token})`
  document.body.append(probe)
  const { color } = getComputedStyle(probe)
  probe.remove()
  return rasterizeCanvasColor(color) || fallback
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
