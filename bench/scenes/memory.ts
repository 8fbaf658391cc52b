/**
 * Measures what stays in memory after screens were opened and closed. `TAVRO_STOPS`, a pattern, picks stops by name.
 */
import type { Page } from 'playwright-core'
import { openSignedIn } from '../../tests/support/browser'
import { browser, type Figures, held, type Scene, server, under, untilQuiet } from './stage'
import { goHome, HOME, stayingHome, type Stop, stops } from './tour'

/**
 * The largest entry also sets how many rounds are played, and the title of the `rounds` scene
 * repeats it as 20, so change both together.
 */
const COUNTED_ROUNDS = [2, 10, 20]
const VISITS = 5
/** Smaller differences come from the engine, which compiles code that has run often. */
const NOISE_KB = 100

/**
 * The pattern isn't anchored: `dialog` picks every stop whose name contains that word.
 */
const picked = (all: Stop[]) => all.filter(({ name }) => new RegExp(process.env.TAVRO_STOPS ?? '').test(name))

async function openHome() {
  const page = await openSignedIn(browser, server, { path: HOME, reducedMotion: 'reduce' })
  await untilQuiet(page)
  return page
}

async function heldAtRest(page: Page) {
  await untilQuiet(page)
  return held(page)
}

async function rounds(tour: Stop[]) {
  const page = await openHome()
  const figures: Figures = {}
  for (let round = 1; round <= Math.max(...COUNTED_ROUNDS); round++) {
    for (const { visit } of tour) await visit(page)
    await goHome(page)
    // All rounds share one page, so the figures add up: a value that still climbs from round 10 to
    // round 20 is growth, while a jump before round 2 may be code that loads once.
    if (COUNTED_ROUNDS.includes(round))
      Object.assign(figures, under(`round ${round}`, await heldAtRest(page)))
  }
  return figures
}

async function visits() {
  const page = await openHome()
  const figures: Figures = {}
  for (const { name, visit } of picked(stops)) {
    async function heldAfterVisits() {
      for (let count = 0; count < VISITS; count++) {
        await visit(page)
        await goHome(page)
      }
      return heldAtRest(page)
    }
    // What the first visits load once lands in `before`, so only the second five visits count as
    // growth. From 40 MB to 41 MB gives 1 × 1024 / 5 = 204.8 KB a visit.
    const before = await heldAfterVisits()
    const after = await heldAfterVisits()
    const growth = {
      heapKb: ((after.heapMb - before.heapMb) * 1024) / VISITS,
      nodes: (after.nodes - before.nodes) / VISITS,
      listeners: (after.listeners - before.listeners) / VISITS,
    }
    // One limit reached is enough to list a stop. Four nodes left after five visits make 0.8 and
    // stay out.
    if (growth.heapKb >= NOISE_KB || growth.nodes >= 1 || growth.listeners >= 1)
      Object.assign(figures, under(name, growth))
  }
  return figures
}

export const memoryScenes: Record<string, Scene> = {
  rounds: {
    title: 'what stays after opening and closing every screen 20 times',
    play: () => rounds(picked(stops)),
    baseline: { is: 'staying in an empty chat', play: () => rounds(picked(stayingHome)) },
    once: true,
  },
  visits: { title: 'the screens that keep something, and how much at each visit', play: visits, once: true },
}
