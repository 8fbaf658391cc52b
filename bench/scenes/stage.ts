/** What the scenes share: the built program in a browser, and a watch on how evenly a page answers. */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { launchBrowser, openSignedIn, startTestServer } from '../../tests/support/browser'
import { percentile } from '../report'

/** Figures by their names, which end in their unit. */
export type Figures = Record<string, number>

export interface Scene {
  title: string
  play: () => Promise<Figures>
  /** The same actions on a page without the program, or with next to nothing in it. */
  baseline?: { is: string; play: () => Promise<Figures> }
  /** Set for a scene that takes too long to be played several times. */
  once?: true
}

export const under = (step: string, figures: Figures): Figures =>
  Object.fromEntries(Object.entries(figures).map(([name, value]) => [`${step}, ${name}`, value]))

export const [server, browser] = await Promise.all([startTestServer(), launchBrowser()])

export const open = (path: string) => openSignedIn(browser, server, { path })
export const composer = (page: Page) => page.getByRole('textbox', { name: 'Ask anything' })

export async function control(command: string, args: object = {}) {
  const body = JSON.stringify({ do: command, ...args })
  const answer = await fetch(`${server.url}/__control`, { method: 'POST', body })
  if (!answer.ok) throw new Error(await answer.text())
}

export async function openPlain(html: string) {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  await page.setContent(html)
  return page
}

/** Waits until the page has stopped loading code ahead of need. */
export async function untilQuiet(page: Page) {
  let lastRequest = performance.now()
  const note = () => (lastRequest = performance.now())
  page.on('request', note)
  while (performance.now() - lastRequest < 1500) await page.waitForTimeout(100)
  page.off('request', note)
}

export async function wheel(page: Page, notches: number, pixels: number) {
  await page.mouse.move(800, 400)
  for (let notch = 0; notch < notches; notch++) {
    await page.mouse.wheel(0, pixels)
    await page.waitForTimeout(30)
  }
}

/** The memory, nodes and listeners that are left after garbage collection. */
export async function held(page: Page) {
  const session = await page.context().newCDPSession(page)
  await session.send('HeapProfiler.collectGarbage')
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  const { nodes, jsEventListeners } = await session.send('Memory.getDOMCounters')
  await session.detach()
  return { heapMb: usedSize / 2 ** 20, nodes, listeners: jsEventListeners }
}

type Watched = Record<'blocks' | 'frames' | 'keys', number[]>

// Written as text, since the loader would add helpers to functions that the page doesn't have.
const START_WATCH = `{
  const watched = { blocks: [], frames: [], keys: [] }
  const noteBlocks = (tasks) => watched.blocks.push(...tasks.map((task) => task.duration))
  const tasks = new PerformanceObserver((list) => noteBlocks(list.getEntries()))
  tasks.observe({ type: 'longtask' })
  // A timer set in a frame fires once that frame is painted.
  const onKey = ({ timeStamp }) =>
    requestAnimationFrame(() => setTimeout(() => watched.keys.push(performance.now() - timeStamp)))
  addEventListener('keydown', onKey, true)
  let previous
  let request = requestAnimationFrame(function onFrame(time) {
    if (previous) watched.frames.push(time - previous)
    previous = time
    request = requestAnimationFrame(onFrame)
  })
  window.endWatch = () => {
    noteBlocks(tasks.takeRecords())
    tasks.disconnect()
    cancelAnimationFrame(request)
    removeEventListener('keydown', onKey, true)
    return watched
  }
}`

const TRACED = ['toplevel', 'devtools.timeline', 'v8.execute', 'disabled-by-default-v8.cpu_profiler']
let traces = 0

/**
 * Measures blocks, frames and keys during `act`. A block is a task of more than 50 ms. With `TAVRO_TRACES`, that folder
 * gets a trace for the browser's tools.
 */
export async function watch(page: Page, act: () => Promise<unknown>) {
  const folder = process.env.TAVRO_TRACES
  if (folder) await browser.startTracing(page, { path: join(folder, `${++traces}.json`), categories: TRACED })
  await page.evaluate(START_WATCH)
  await act()
  const { blocks, frames, keys } = await page.evaluate<Watched>('endWatch()')
  if (folder) await browser.stopTracing()
  return {
    blocks: blocks.length,
    longestBlockMs: Math.max(0, ...blocks),
    frameP95Ms: percentile(frames, 0.95),
    ...(keys.length > 0 && { keyP95Ms: percentile(keys, 0.95) }),
  }
}
