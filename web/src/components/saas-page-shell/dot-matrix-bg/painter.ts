/**
 * Paints the grid of dots: a dim one that only changes with size and theme, and above it the dots that a shape
 * lights up. A frame copies only the lit dots: without a graphics card, anything done to the whole window thirty
 * times a second would leave no time for typing.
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
  const level = Math.min(LEVELS, Math.round((coverage / 255) * LEVELS))
  return Math.round((level / LEVELS) * (dark ? GAIN_DARK : GAIN_LIGHT) * 255)
}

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

type Run = { row: number; column: number; end: number; alpha: number }

export function createDotPainter(main: HTMLCanvasElement, ambient: HTMLCanvasElement) {
  const mainContext = main.getContext('2d')
  const ambientContext = ambient.getContext('2d')
  const field = layer(1, 1, { willReadFrequently: true })
  let grid = gridOf(0, 0, 1)
  let dark = false
  let dotLayer: HTMLCanvasElement | undefined

  /** Fits the canvases to a new size. */
  function resize() {
    grid = gridOf(main.clientWidth, main.clientHeight, window.devicePixelRatio)
    main.width = Math.max(1, Math.round(grid.width * grid.ratio))
    main.height = Math.max(1, Math.round(grid.height * grid.ratio))
    field.canvas.width = grid.columns
    field.canvas.height = grid.rows
    recolour()
  }

  /** Draws the dots in the colours of a new theme. */
  function recolour() {
    dark = document.documentElement.classList.contains('dark')
    const colour = window.getComputedStyle(main).color || 'currentColor'
    const dots = layer(main.width, main.height)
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
    if (!mainContext || !field.context || !dotLayer) return
    const { columns, rows } = grid
    drawField(field.context, { columns, rows, dark }, (seconds * TIMELINE_FPS) % TIMELINE_FRAMES)
    const coverage = field.context.getImageData(0, 0, columns, rows).data
    const alphas = dark ? ALPHA_BYTES.dark : ALPHA_BYTES.light
    const alphaAt = (row: number, column: number) => alphas[coverage[(row * columns + column) * 4 + 3]!]!

    mainContext.clearRect(0, 0, main.width, main.height)
    for (let row = 0; row < rows; row += 1) {
      for (let column = 0, end = 0; column < columns; column = end) {
        const alpha = alphaAt(row, column)
        end = column + 1
        while (end < columns && alphaAt(row, end) === alpha) end += 1
        if (alpha > 0) copyDots(mainContext, dotLayer, { row, column, end, alpha })
      }
    }
  }

  /** Copies dots side by side that are lit alike. The cut runs midway between dots, so whole pixels will do. */
  function copyDots(context: CanvasRenderingContext2D, dots: HTMLCanvasElement, run: Run) {
    const cut = (cells: number) => Math.max(0, Math.round((cells - 0.5) * GAP * grid.ratio))
    const [left, top] = [cut(run.column), cut(run.row)]
    const width = Math.min(cut(run.end), main.width) - left
    const height = Math.min(cut(run.row + 1), main.height) - top
    if (width <= 0 || height <= 0) return
    context.globalAlpha = run.alpha / 255
    context.drawImage(dots, left, top, width, height, left, top, width, height)
  }

  return { resize, recolour, paint }
}

function dotPath({ columns, rows }: Grid): Path2D {
  const path = new Path2D()
  for (let row = 0; row < rows; row += 1) {
    for (let column = 0; column < columns; column += 1) {
      path.moveTo(column * GAP + DOT_RADIUS, row * GAP)
      path.arc(column * GAP, row * GAP, DOT_RADIUS, 0, 2 * Math.PI)
    }
  }
  return path
}
