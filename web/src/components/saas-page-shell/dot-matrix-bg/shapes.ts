/**
 * The shapes that wander behind the dots. They are drawn on a field with one pixel per dot, so a pixel's alpha
 * says how much of that dot a shape covers.
 */
type Keyframe = { t: number; v: number | readonly number[] }
/**
 * A number or a bare list stands still. Keyframes have to be in order of `t`, because
 * `sampleTrack` searches forwards and stops at the first one that lies ahead.
 */
export type Track = number | readonly number[] | { keyframes: readonly Keyframe[] }

export type Shape = {
  id: string
  kind: 'circle' | 'circle2' | 'ring' | 'rect' | 'star' | 'tri'
  /** Like `strokeW`, a fraction of the field's shorter side. */
  radius: number
  /**
   * Multiplies the radius, but not the line width of a ring.
   */
  scale: number
  /**
   * Counts only in the dark theme; in the light one `drawShape` paints with full alpha.
   */
  opacity: number
  /** Where the shape is brightest, in radians. */
  gradAngle: number
  /** Degrees, on top of the rotation track. */
  localRot: number
  rot: Track
  /** 0 to 1 across and down. */
  pos: Track
  /**
   * Read only for a ring. Without it the line is 0.28 of `radius` wide.
   */
  strokeW?: number
  /**
   * Width over height, read only for a `rect`; 1.5 if left out.
   */
  aspect?: number
}

/**
 * The length of the loop. Paths have to put their last keyframe here, or the shape would jump when
 * the painter wraps round to frame 0.
 */
export const TIMELINE_FRAMES = 600
/**
 * The share of the field left free at each edge by the centres of the shapes; their outlines may
 * reach into it.
 */
const VIEW_INSET = 0.08
const FADED_SIDE = 0.4
const LEAST_ALPHA_DARK = 0.88

const kf = (...points: [frame: number, x: number, y: number][]): Track => ({
  keyframes: points.map(([t, x, y]) => ({ t, v: [x, y] })),
})
const spin = (turns: number): Track => ({
  keyframes: [
    { t: 0, v: 0 },
    { t: TIMELINE_FRAMES, v: 360 * turns },
  ],
})

// Every path ends where it starts and every rotation makes whole turns: the loop has no seam.
export const SHAPES: readonly Shape[] = [
  {
    id: 'a',
    kind: 'circle',
    radius: 0.071,
    scale: 1.08,
    opacity: 1,
    gradAngle: 0.6,
    localRot: 0,
    rot: 0,
    pos: kf(
      [0, 0.78, 0.28],
      [150, 0.66, 0.2],
      [300, 0.38, 0.26],
      [450, 0.22, 0.44],
      [480, 0.32, 0.74],
      [600, 0.78, 0.28],
    ),
  },
  {
    id: 'b',
    kind: 'ring',
    radius: 0.082,
    scale: 1,
    opacity: 1,
    gradAngle: 2.1,
    localRot: 0,
    rot: 0,
    strokeW: 0.024,
    pos: kf(
      [0, 0.18, 0.55],
      [120, 0.36, 0.32],
      [280, 0.58, 0.5],
      [420, 0.74, 0.72],
      [480, 0.5, 0.84],
      [600, 0.18, 0.55],
    ),
  },
  {
    id: 'c',
    kind: 'rect',
    radius: 0.06,
    scale: 1.05,
    opacity: 1,
    gradAngle: -0.8,
    localRot: -28,
    rot: spin(1),
    aspect: 1.62,
    pos: kf(
      [0, 0.28, 0.84],
      [160, 0.42, 0.58],
      [320, 0.62, 0.38],
      [480, 0.76, 0.62],
      [540, 0.58, 0.8],
      [600, 0.28, 0.84],
    ),
  },
  {
    id: 'd',
    kind: 'star',
    radius: 0.068,
    scale: 1,
    opacity: 1,
    gradAngle: 1.4,
    localRot: 18,
    rot: spin(-1),
    pos: kf(
      [0, 0.32, 0.24],
      [140, 0.2, 0.46],
      [300, 0.26, 0.74],
      [460, 0.4, 0.66],
      [540, 0.3, 0.28],
      [600, 0.32, 0.24],
    ),
  },
  {
    id: 'e',
    kind: 'tri',
    radius: 0.075,
    scale: 1,
    opacity: 1,
    gradAngle: -1.2,
    localRot: -12,
    rot: spin(1),
    pos: kf(
      [0, 0.72, 0.38],
      [150, 0.78, 0.64],
      [320, 0.68, 0.8],
      [480, 0.56, 0.68],
      [540, 0.64, 0.36],
      [600, 0.72, 0.38],
    ),
  },
  {
    id: 'f',
    kind: 'circle2',
    radius: 0.053,
    scale: 1.12,
    opacity: 1,
    gradAngle: 0.2,
    localRot: 0,
    rot: 0,
    pos: kf(
      [0, 0.5, 0.5],
      [120, 0.62, 0.4],
      [260, 0.58, 0.66],
      [400, 0.42, 0.62],
      [520, 0.36, 0.42],
      [540, 0.48, 0.52],
      [600, 0.5, 0.5],
    ),
  },
]

/**
 * The dark list replaces the opacity of each shape, so a value set in `SHAPES` has no effect
 * there. 0.92 lies above `LEAST_ALPHA_DARK`, which therefore changes nothing for it.
 */
export const THEMES: Record<'light' | 'dark', readonly Shape[]> = {
  light: SHAPES,
  dark: SHAPES.map((shape) => ({ ...shape, opacity: 0.92 })),
}

/**
 * A plain number serves for whichever component is asked; a component that a list lacks counts as
 * 0.
 */
const componentOf = (value: number | readonly number[], component: number) =>
  typeof value === 'number' ? value : (value[component] ?? 0)

/** The value of a track at a frame, in a straight line between its keyframes. */
export function sampleTrack(track: Track, frame: number, component = 0): number {
  if (typeof track === 'number' || !('keyframes' in track)) return componentOf(track, component)
  const { keyframes } = track
  let index = 0
  // `<=` moves on to the last of several keyframes at the same frame, which makes a sudden jump
  // possible.
  while (index + 1 < keyframes.length && keyframes[index + 1]!.t <= frame) index += 1
  const from = keyframes[index]
  // Only a track with no keyframes at all ends here.
  if (!from) return 0
  const to = keyframes[index + 1] ?? from
  const start = componentOf(from.v, component)
  // True past the last keyframe, where `to` falls back to `from`: the value holds, and nothing is
  // divided by zero.
  if (to.t === from.t) return start
  // Shape `a` at frame 75 lies halfway from 0.78 to 0.66 across: 0.78 + (-0.12 * 75) / 150 = 0.72.
  return start + ((componentOf(to.v, component) - start) * (frame - from.t)) / (to.t - from.t)
}

export type Field = { columns: number; rows: number; dark: boolean }

export function drawField(context: CanvasRenderingContext2D, field: Field, frame: number) {
  // The painter uses the same field for each frame, so the alpha of the last one has to go first.
  context.clearRect(0, 0, field.columns, field.rows)
  for (const shape of THEMES[field.dark ? 'dark' : 'light']) drawShape(context, shape, field, frame)
}

/**
 * On 76 columns, 0 becomes 6.08, 0.5 becomes 38 and 1 becomes 69.92.
 */
const normToPx = (position: number, size: number) => (VIEW_INSET + position * (1 - 2 * VIEW_INSET)) * size

function drawShape(context: CanvasRenderingContext2D, shape: Shape, field: Field, frame: number) {
  // One unit for both directions keeps a circle round on a wide field. On 76 by 61 dots, shape `a`
  // has a radius of 0.071 * 1.08 * 61, about 4.7 dots.
  const unit = Math.min(field.columns, field.rows)
  const radius = shape.radius * shape.scale * unit
  const alpha = field.dark ? Math.max(shape.opacity, LEAST_ALPHA_DARK) : 1
  context.save()
  // Moving comes before turning: the shape then turns about its own centre, and not about the
  // corner of the field.
  context.translate(
    normToPx(sampleTrack(shape.pos, frame, 0), field.columns),
    normToPx(sampleTrack(shape.pos, frame, 1), field.rows),
  )
  context.rotate(((sampleTrack(shape.rot, frame) + shape.localRot) * Math.PI) / 180)
  // Made after the rotation and in the shape's own coordinates, so the bright side turns with the
  // shape.
  const paint = shapeFillGradient(context, radius, shape.gradAngle, alpha)
  context.fillStyle = paint
  context.strokeStyle = paint
  context.beginPath()
  if (shape.kind === 'ring') {
    context.lineWidth = (shape.strokeW ?? 0.28 * shape.radius) * unit
    context.arc(0, 0, radius, 0, 2 * Math.PI)
    context.stroke()
  } else {
    outline(context, shape, radius)
    context.fill()
  }
  // Undoes the move and the turn, which would otherwise add up from shape to shape.
  context.restore()
}

function shapeFillGradient(context: CanvasRenderingContext2D, radius: number, angle: number, alpha: number) {
  const [dx, dy] = [radius * Math.cos(angle), radius * Math.sin(angle)]
  const gradient = context.createLinearGradient(-dx, -dy, dx, dy)
  // The painter reads only alpha from the field, so the white never shows. Full alpha lies
  // opposite the direction of `angle`, and 0.4 of it where `angle` points.
  gradient.addColorStop(0, `rgb(255 255 255 / ${Math.min(1, alpha)})`)
  gradient.addColorStop(1, `rgb(255 255 255 / ${Math.min(1, FADED_SIDE * alpha)})`)
  return gradient
}

function outline(context: CanvasRenderingContext2D, { kind, aspect = 1.5 }: Shape, radius: number) {
  if (kind === 'rect') {
    context.rect((-radius * aspect) / 2, -radius / 2, radius * aspect, radius)
  } else if (kind === 'tri') {
    context.moveTo(0, -radius)
    context.lineTo(0.92 * radius, 0.78 * radius)
    // The third side needs no line, as `fill` closes an open path by itself.
    context.lineTo(-0.92 * radius, 0.78 * radius)
  } else if (kind === 'star') {
    drawStar(context, radius)
  } else {
    // Both `circle` and `circle2` end up here.
    context.arc(0, 0, radius, 0, 2 * Math.PI)
  }
}

/** Eight points, the first straight up. */
function drawStar(context: CanvasRenderingContext2D, radius: number) {
  for (let vertex = 0; vertex < 16; vertex += 1) {
    // Tips and notches alternate every 22.5 degrees. -90 points up because y grows downwards on a
    // canvas.
    const angle = ((vertex * 22.5 - 90) * Math.PI) / 180
    const distance = vertex % 2 === 0 ? radius : 0.42 * radius
    // On an empty path the first `lineTo` only sets the starting point, so no `moveTo` is needed.
    context.lineTo(distance * Math.cos(angle), distance * Math.sin(angle))
  }
}
