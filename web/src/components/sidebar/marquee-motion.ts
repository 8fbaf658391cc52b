const SPEED_PX_PER_S = 30
/** The rests at both ends, as the distance that the text would move in that time. */
const REST_PX = 12

export interface MarqueeMotion {
  truncated: boolean
  travelPx: number
  /** The time for the way there and back, with a rest at both ends. */
  durationMs: number
}

/** How a text moves that is wider than its room by `overflowPx`, with `endInsetPx` of the room covered. */
export function computeMarqueeMotion(overflowPx: number, endInsetPx = 0): MarqueeMotion {
  const travelPx = overflowPx + endInsetPx
  if (travelPx <= 1) return { truncated: false, travelPx: 0, durationMs: 0 }
  const durationMs = Math.round(((travelPx + REST_PX) * 2000) / SPEED_PX_PER_S)
  return { truncated: true, travelPx, durationMs }
}
