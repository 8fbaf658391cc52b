/**
 * npm run bench scenes [SCENE…]: how the whole built program feels. Each figure is the median of three runs, or of
 * `TAVRO_RUNS`, with that of its baseline in brackets.
 */
import { loadavg } from 'node:os'
import { median } from '../report'
import { chatScenes } from './chat'
import { farScenes } from './far'
import { largeScenes } from './large'
import { memoryScenes } from './memory'
import { browser, control, type Figures, type Scene, server } from './stage'

const RUNS = Number(process.env.TAVRO_RUNS ?? 3)
const scenes: Record<string, Scene> = { ...chatScenes, ...farScenes, ...largeScenes, ...memoryScenes }
/**
 * Names that aren't scenes are dropped, since `bench/run.ts` passes on all its arguments, `scenes`
 * among them. If none is left, every scene is played.
 */
const wanted = process.argv.slice(2).filter((name) => name in scenes)

async function medians(play: Scene['play'], runs: number): Promise<Figures> {
  const played: Figures[] = []
  for (let run = 0; run < runs; run++) {
    // Every run starts from reseeded data, and its contexts are closed afterwards, so no run
    // inherits the chats or pages of another.
    await control('reseed')
    played.push(await play())
    await Promise.all(browser.contexts().map((context) => context.close()))
  }
  // The names come from the first run, so a scene must return the same ones each time it is
  // played.
  return Object.fromEntries(
    Object.keys(played[0]!).map((name) => [name, median(played.map((figures) => figures[name]!))]),
  )
}

/**
 * Small figures keep one decimal: 12.34 becomes 12.3, and 123.4 becomes 123.
 */
const rounded = (value: number) => Number(value.toFixed(value < 100 ? 1 : 0))

try {
  for (const [name, { title, play, baseline, once }] of Object.entries(scenes)) {
    if (wanted.length > 0 && !wanted.includes(name)) continue
    const ours = await medians(play, once ? 1 : RUNS)
    const plain = baseline ? await medians(baseline.play, 1) : {}
    console.log(`${name}: ${title}${baseline ? ` (${baseline.is})` : ''}; load ${rounded(loadavg()[0]!)}`)
    for (const [figure, value] of Object.entries(ours)) {
      console.log(`  ${figure}: ${rounded(value)}${figure in plain ? ` (${rounded(plain[figure]!)})` : ''}`)
    }
  }
} finally {
  // The browser and the server are closed even when a scene fails.
  await browser.close()
  await server.close()
}
process.exit(0)
