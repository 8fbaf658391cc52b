/** Finds the icons that would vanish on a dark ground: black glyphs, but no coloured artwork. */
import { shallowReactive } from 'vue'

const CACHE_LIMIT = 256
const SAMPLE_SIZE = 16
const FAINTEST_ALPHA = 32

/** Whether an icon has to be inverted, by its address, oldest first. */
const darkInvertState = shallowReactive(new Map<string, boolean>())
/** Null where the page can't draw. */
let surface: CanvasRenderingContext2D | null | undefined

function samplingSurface() {
  if (surface === undefined && typeof document !== 'undefined') {
    const canvas = Object.assign(document.createElement('canvas'), {
      width: SAMPLE_SIZE,
      height: SAMPLE_SIZE,
    })
    surface = canvas.getContext('2d', { willReadFrequently: true })
  }
  return surface
}

/** Judges RGBA bytes. Each pixel counts by its opacity. */
export function isDarkMonochrome(pixels: ArrayLike<number>): boolean {
  const sum = { weight: 0, luminance: 0, chroma: 0, chromatic: 0 }
  for (let at = 0; at < pixels.length; at += 4) {
    if (pixels[at + 3]! < FAINTEST_ALPHA) continue
    const channel = (offset: number) => pixels[at + offset]! / 255
    const [red, green, blue, weight] = [channel(0), channel(1), channel(2), channel(3)]
    const chroma = Math.max(red, green, blue) - Math.min(red, green, blue)
    sum.weight += weight
    sum.luminance += weight * (0.2126 * red + 0.7152 * green + 0.0722 * blue)
    sum.chroma += weight * chroma
    if (chroma >= 0.2) sum.chromatic += weight
  }
  const { weight, luminance, chroma, chromatic } = sum
  return weight > 0 && luminance / weight < 0.35 && chroma / weight < 0.08 && chromatic / weight < 0.08
}

function sample(context: CanvasRenderingContext2D, img: HTMLImageElement): boolean {
  try {
    context.clearRect(0, 0, SAMPLE_SIZE, SAMPLE_SIZE)
    context.drawImage(img, 0, 0, SAMPLE_SIZE, SAMPLE_SIZE)
    return isDarkMonochrome(context.getImageData(0, 0, SAMPLE_SIZE, SAMPLE_SIZE).data)
  } catch {
    // An image of another origin can't be read, and leaves the canvas unreadable for all later ones.
    surface = undefined
    return false
  }
}

export function detectDarkMonochromeImage(img: HTMLImageElement, src?: string): boolean {
  const address = src || img.getAttribute('src') || img.currentSrc
  const known = darkInvertState.get(address)
  if (known !== undefined) return known
  const context = img.complete && img.naturalWidth > 0 && img.naturalHeight > 0 && samplingSurface()
  if (!context) return false
  const isDark = sample(context, img)
  if (address) darkInvertState.set(address, isDark)
  if (darkInvertState.size > CACHE_LIMIT) darkInvertState.delete(darkInvertState.keys().next().value!)
  return isDark
}

export function handleDarkIconLoad({ currentTarget }: Event, enabled = true) {
  if (enabled && currentTarget instanceof HTMLImageElement) detectDarkMonochromeImage(currentTarget)
}

/** Ask with the image's `src`, and give it the class `dark:invert` when this holds. */
export const shouldInvertDarkIcon = (src: string | undefined) => darkInvertState.get(src ?? '') === true
