/*
 * Draws a short burst of confetti on a temporary canvas that covers the window and lets clicks
 * through. The canvas is added at once, while the library is loaded on demand and then fires all
 * bursts together in the theme's colours. The canvas goes away when the bursts end, when something
 * fails, or when the caller stops it.
 */
import type { CreateTypes, Options } from 'canvas-confetti'
import { toHexColor } from '@/utils/theme-color'

const COLOUR_TOKENS = ['--success', '--brand', '--info', '--warning']
const PARTICLES: Options = { scalar: 0.7, ticks: 150, gravity: 1.3, decay: 0.91 }
const CANNON: Options = { particleCount: 60, spread: 55, startVelocity: 60 }
/**
 * Two cannons at the lower corners fire inwards, at 60 and 120 degrees, and four small showers
 * fall from just above the top edge: 2 × 60 + 4 × 20 = 200 particles.
 */
const BURSTS: Options[] = [
  { ...CANNON, angle: 60, origin: { x: 0, y: 0.8 } },
  { ...CANNON, angle: 120, origin: { x: 1, y: 0.8 } },
  ...[0.1, 0.35, 0.65, 0.9].map((x) => ({
    particleCount: 20,
    angle: 270,
    spread: 90,
    startVelocity: 15,
    origin: { x, y: -0.05 },
  })),
]

function tokenHex(tokens: string[]): string[] {
  const style = getComputedStyle(document.documentElement)
  // Tokens that give no colour are dropped; if none is left, the library's own colours are used.
  return tokens.flatMap((token) => toHexColor(style.getPropertyValue(token).trim()) ?? [])
}

/** Throws confetti over the whole window. The returned function removes it at once. */
export function throwConfetti(): () => void {
  const canvas = document.createElement('canvas')
  canvas.className = 'pointer-events-none fixed inset-0 z-2147483647 size-full'
  canvas.setAttribute('aria-hidden', 'true')
  canvas.dataset.confetti = ''
  document.body.append(canvas)
  let launcher: CreateTypes | undefined

  async function fire() {
    const { default: confetti } = await import('canvas-confetti')
    // The caller may have stopped it while the library was loading.
    if (!canvas.isConnected) return
    const colors = tokenHex(COLOUR_TOKENS)
    launcher = confetti.create(canvas, { resize: true, useWorker: false })
    await Promise.all(
      BURSTS.map(async (burst) =>
        launcher?.({ ...PARTICLES, ...burst, ...(colors.length > 0 && { colors }) }),
      ),
    )
  }

  fire()
    .catch((error: unknown) => console.warn('[billing] the confetti could not be thrown', error))
    .finally(() => canvas.remove())
  return () => {
    launcher?.reset()
    canvas.remove()
  }
}
