/**
 * Paints the grid of dots: a dim one that only changes with size and theme, and above it the dots that a shape
 * lights up. A frame costs one small read-back and two image draws, whatever the number of dots.
 */
import { drawField, TIMELINE_FRAMES } from './shapes'

/** Distances and radius in CSS pixels. */
export const GAP = 13.5
const DOT_RADIUS = 1
const LEVELS = 4
const AMBIENT = 0.105
const GAIN_LIGHT = 0.32
const GAIN_DARK = 0.44
const MAX_PIXEL_RATIO = 2
const TIMELINE_FPS = 30
export const TIMELINE_SECONDS = TIMELINE_FRAMES / TIMELINE_FPS

export type Grid = { width: number; height: number; ratio: number; columns: number; rows: number }

/**
 * The first dot sits at 0 and the last reaches the far edge or lies beyond it: a width of 100
 * gives ceil(100 / 13.5) + 1 = 9 columns, the last at 108. An element without size still gets a
 * valid grid, and a ratio of 3 is cut to 2 to limit the pixels.
 */
export function gridOf(cssWidth: number, cssHeight: number, pixelRatio: number): Grid {
  const [width, height] = [Math.max(1, cssWidth), Math.max(1, cssHeight)]
  const dotsAlong = (length: number) => Math.max(1, Math.ceil(length / GAP) + 1)
  return {
    width,
    height,
    ratio: Math.min(MAX_PIXEL_RATIO, pixelRatio || 1),
    columns: dotsAlong(width),
    rows: dotsAlong(height),
  }
}

/** How strongly a dot is lit, of 255, when a shape covers it by `coverage` of 255. */
export function litAlpha(coverage: number, dark: boolean): number {
  // Rounds to steps, so dots change in stages. A coverage of 100 gives 1.57, so level 2 of 4,
  // which is 41 in light and 56 in dark. Below 32 a dot stays unlit.
  const level = Math.min(LEVELS, Math.round((coverage / 255) * LEVELS))
  return Math.round((level / LEVELS) * (dark ? GAIN_DARK : GAIN_LIGHT) * 255)
}

/**
 * Worked out once for each possible byte, so a frame only looks values up.
 */
const ALPHA_BYTES = {
  light: Uint8Array.from({ length: 256 }, (_, coverage) => litAlpha(coverage, false)),
  dark: Uint8Array.from({ length: 256 }, (_, coverage) => litAlpha(coverage, true)),
}

function layer(width: number, height: number, options?: CanvasRenderingContext2DSettings) {
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  return { canvas, context: canvas.getContext('2d', options) }
}

export function createDotPainter(main: HTMLCanvasElement, ambient: HTMLCanvasElement) {
  const mainContext = main.getContext('2d')
  const ambientContext = ambient.getContext('2d')
  // One pixel stands for one dot. It is read back on each frame, hence the hint to the browser.
  const field = layer(1, 1, { willReadFrequently: true })
  let grid = gridOf(0, 0, 1)
  let dark = false
  let dotLayer: HTMLCanvasElement | undefined
  let mask: ReturnType<typeof layer> | undefined
  let maskPixels: ImageData | undefined

  /** After a change of size. */
  function resize() {
    grid = gridOf(main.clientWidth, main.clientHeight, window.devicePixelRatio)
    // Setting a canvas size also clears it and resets its context, so the dots have to be drawn
    // again below.
    main.width = Math.max(1, Math.round(grid.width * grid.ratio))
    main.height = Math.max(1, Math.round(grid.height * grid.ratio))
    field.canvas.width = grid.columns
    field.canvas.height = grid.rows
    mask = layer(grid.columns, grid.rows)
    maskPixels = mask.context?.createImageData(grid.columns, grid.rows)
    // Comes last, as it needs the new grid and the new size of the main canvas.
    recolour()
  }

  /** After a change of theme. */
  function recolour() {
    dark = document.documentElement.classList.contains('dark')
    // The dots take the CSS text colour of the main canvas.
    const colour = window.getComputedStyle(main).color || 'currentColor'
    const dots = layer(main.width, main.height)
    // Assigning the size, even the same one, resets the context. Without that, each change of
    // theme would scale on top of the last.
    ambient.width = main.width
    ambient.height = main.height
    dotLayer = dots.canvas
    if (!dots.context || !ambientContext) return
    const path = dotPath(grid)
    for (const [context, alpha] of [
      [dots.context, 1],
      [ambientContext, AMBIENT],
    ] as const) {
      context.scale(grid.ratio, grid.ratio)
      context.fillStyle = colour
      context.globalAlpha = alpha
      context.fill(path)
    }
  }

  /** Lights the dots as they are at this second of the loop. */
  function paint(seconds: number) {
    // Does nothing until `resize` has built the layers.
    if (!mainContext || !field.context || !dotLayer || !mask?.context || !maskPixels) return
    drawField(field.context, { ...grid, dark }, (seconds * TIMELINE_FPS) % TIMELINE_FRAMES)
    const covered = field.context.getImageData(0, 0, grid.columns, grid.rows).data
    const alphas = dark ? ALPHA_BYTES.dark : ALPHA_BYTES.light
    // Every fourth byte from 3 on is an alpha. The mask's colours stay 0, as only its alpha counts
    // below.
    for (let byte = 3; byte < covered.length; byte += 4) maskPixels.data[byte] = alphas[covered[byte]!]!
    mask.context.putImageData(maskPixels, 0, 0)

    const cell = GAP * grid.ratio
    mainContext.clearRect(0, 0, main.width, main.height)
    mainContext.drawImage(dotLayer, 0, 0)
    // Keeps the dots just drawn, each faded by the mask's alpha over it.
    mainContext.globalCompositeOperation = 'destination-in'
    // Each mask pixel must stay a flat square, or a lit dot would bleed into its neighbours.
    // Resizing resets this setting, so it is set on each frame.
    mainContext.imageSmoothingEnabled = false
    // The half-cell shift centres each mask pixel on its dot. At ratio 2 a cell is 27 pixels: dot
    // 1 lies at 27, and its mask pixel covers 13.5 to 40.5.
    mainContext.drawImage(mask.canvas, -cell / 2, -cell / 2, grid.columns * cell, grid.rows * cell)
    // Left in the other mode, the next frame would draw its dots onto a cleared canvas and show
    // nothing.
    mainContext.globalCompositeOperation = 'source-over'
  }

  return { resize, recolour, paint }
}

function dotPath({ columns, rows }: Grid): Path2D {
  const path = new Path2D()
  for (let row = 0; row < rows; row += 1) {
    for (let column = 0; column < columns; column += 1) {
      // Starts each circle at its own edge; otherwise `arc` would draw a line from the previous
      // dot.
      path.moveTo(column * GAP + DOT_RADIUS, row * GAP)
      path.arc(column * GAP, row * GAP, DOT_RADIUS, 0, 2 * Math.PI)
    }
  }
  return path
}
