/** The chat: its first load, a long reply, a long history, and texts that are hard to draw. */
import type { Page } from 'playwright-core'
import { element, stackOf } from '../../web/src/components/generative-ui/spec.fixtures'
import { HEAVY_TEXTS } from '../../web/src/components/markdown/parser/heavy-texts.fixtures'
import { composer, type Figures, open, openPlain, type Scene, server, watch, wheel } from './stage'

/**
 * A reply counts as finished once its actions can be used, that is, when they are no longer inert.
 */
const FINISHED_REPLY = '[data-role=assistant] [data-slot=message-actions]:not([inert])'
const PLAIN_CHAT = `${'<p>A line of a plain text that is about as long as an answer.</p>'.repeat(6000)}<textarea></textarea>`

/**
 * Builds a fenced block with one stack of equal elements. The keys go in twice: as the stack's
 * list of children, and one by one in the elements themselves.
 */
function widgetOf(count: number, type: string, props: object) {
  const keys = Array.from({ length: count }, (_, index) => String(index))
  return `\`\`\`spec\n${stackOf(keys, ...keys.map((key) => element(key, type, props)))}\`\`\``
}

/** The first widget is too large to draw, and is shown as its text. The others are about the largest that are drawn. */
const WIDGETS = {
  '10,000 elements': widgetOf(10_000, 'Text', { text: 'A line' }),
  '500 texts': widgetOf(500, 'Text', { text: 'A line' }),
  '200 switches': widgetOf(200, 'Switch', { label: 'Tell the harbour master about it' }),
}

/**
 * `TAVRO_TEXTS` is read as a regular expression, so a part of a name is enough to pick a text.
 */
const picked = (texts: Record<string, string>) =>
  Object.entries(texts).filter(([name]) => name.match(process.env.TAVRO_TEXTS ?? ''))

/**
 * Types 76 characters, one every 170 ms, which takes about 13 seconds.
 */
const typeOn = (page: Page) => page.keyboard.type('and the next thing '.repeat(4), { delay: 170 })

async function load(path: string, usable: string) {
  // Opens a page first, since the init script must be in place before the navigation that is
  // measured. Without the larger buffer, the browser would stop recording resources at its default
  // limit, and `scriptKb` could come out too small.
  const page = await open('/api/ping')
  await page.addInitScript('performance.setResourceTimingBufferSize(5000)')
  await page.goto(server.url + path, { waitUntil: 'commit' })
  await page.waitForSelector(usable)
  // `performance.now()` counts from the start of this navigation, so it is the time until the
  // selector was found. The script sizes are those after decompression.
  return page.evaluate<Figures>(`({
    usableMs: performance.now(),
    scriptKb: performance.getEntriesByType('resource')
      .reduce((sum, { name, decodedBodySize }) => sum + (name.endsWith('.js') ? decodedBodySize / 1024 : 0), 0),
  })`)
}

/** Measures each text in the history of a chat, in place of its only reply. */
async function inHistory(texts: Record<string, string>) {
  const first = await open('/bot/mira')
  await composer(first).fill('Heavy')
  await first.keyboard.press('Enter')
  await first.waitForSelector(FINISHED_REPLY)
  // The context outlives its first page, so the pages below open the same chat with the same
  // session.
  const [address, context] = [first.url(), first.context()]
  await first.close()

  const longest: [string, number][] = []
  for (const [name, text] of picked(texts)) {
    const page = await context.newPage()
    // The route holds the history back: it fetches the real answer, puts the text in, and resolves
    // with a function that delivers it. The page can thus load in peace, and the watch covers only
    // what the text itself costs.
    const asked = new Promise<() => Promise<void>>((resolve) => {
      void page.route(/\/messages\?/, async (route) => {
        const history = await (await route.fetch()).text()
        // The closing words mark the end of the text, so the wait below can tell when all of it
        // has been drawn.
        const content = JSON.stringify(`${text}\n\nThe end.`)
        // The replacement is a function because in a string `$$` or `$&` would have a special
        // meaning, and formulas contain such signs. Only the first match is replaced.
        const body = history.replace('"content":"Heavy"', () => `"content":${content}`)
        resolve(() => route.fulfill({ contentType: 'application/json', body }))
      })
    })
    await page.goto(address)
    // Waits until the page has asked for its messages and the changed answer is ready.
    const answer = await asked
    const { longestBlockMs } = await watch(page, async () => {
      await answer()
      await page.waitForFunction(
        `document.querySelector('[data-role=assistant] .markdown')?.textContent.endsWith('The end.')`,
        undefined,
        { polling: 100 },
      )
      // Formulas, colours and diagrams follow when their code has loaded.
      await page.waitForTimeout(/\$\$|```\w/.test(text) ? 1500 : 200)
    })
    longest.push([`${name}, longestBlockMs`, longestBlockMs])
    await page.close()
  }
  // Keeps the eight slowest texts, the slowest first. Which ones they are can differ between runs,
  // while `medians` looks up the first run's names in all the others; `texts` is therefore played
  // once. The three widgets all stay.
  return Object.fromEntries(longest.sort(([, a], [, b]) => b - a).slice(0, 8))
}

/**
 * Its figures have the same names as those of `inHistory`, which is how the two are printed side
 * by side.
 */
async function asPlainText(texts: Record<string, string>) {
  const figures: Figures = {}
  for (const [name, text] of picked(texts)) {
    const page = await openPlain('<p style="white-space: pre-wrap; overflow-wrap: anywhere"></p>')
    const { longestBlockMs } = await watch(page, async () => {
      // `JSON.stringify` turns the text into a literal that can stand in the script, with its
      // quotes and line breaks escaped.
      await page.evaluate(`document.querySelector('p').textContent = ${JSON.stringify(text)}`)
      await page.waitForTimeout(200)
    })
    figures[`${name}, longestBlockMs`] = longestBlockMs
    await page.close()
  }
  return figures
}

export const chatScenes: Record<string, Scene> = {
  load: {
    title: 'from the address to a chat that takes text',
    play: () => load('/bot/mira', 'textarea'),
    baseline: { is: 'a picture', play: () => load('/logo.svg', 'svg') },
  },
  reply: {
    title: 'typing while 60,000 characters with diagrams arrive',
    async play() {
      const page = await open('/bot/mira')
      // The request is filled in beforehand and sent inside the watch, so the figures cover the
      // whole reply but not the opening of the chat.
      await composer(page).fill('long 60000')
      await page.waitForTimeout(3000)
      return watch(page, async () => {
        await page.keyboard.press('Enter')
        await page.waitForTimeout(500)
        await typeOn(page)
        // `waitForSelector` won't do here: its handle costs the page a long task of its own.
        await page.locator(FINISHED_REPLY).waitFor({ timeout: 90_000 })
      })
    },
    baseline: {
      is: 'a plain field',
      async play() {
        const page = await openPlain('<textarea></textarea>')
        await page.focus('textarea')
        return watch(page, () => typeOn(page))
      },
    },
  },
  history: {
    title: 'wheeling back through 1,000 messages',
    async play() {
      const page = await open('/bot/atlas')
      await page.getByText('Move the harbour API, address by address').first().click()
      await page.waitForSelector('[data-chat-turn]')
      await page.waitForTimeout(2000)
      const figures = await watch(page, () => wheel(page, 300, -600))
      // The number of turns tells how far back the chat had loaded. The plain page has no such
      // figure, so it is printed without a baseline.
      return { ...figures, turns: await page.locator('[data-chat-turn]').count() }
    },
    baseline: {
      is: 'a plain page',
      async play() {
        const page = await openPlain(PLAIN_CHAT)
        await page.focus('textarea')
        return watch(page, () => wheel(page, 150, -600))
      },
    },
  },
  texts: {
    title: 'the hardest of the heavy texts; `TAVRO_TEXTS` picks by name',
    play: () => inHistory(HEAVY_TEXTS),
    baseline: { is: 'each as plain text', play: () => asPlainText(HEAVY_TEXTS) },
    once: true,
  },
  widgets: {
    title: 'huge widgets in a reply',
    play: () => inHistory(WIDGETS),
    baseline: { is: 'each as plain text', play: () => asPlainText(WIDGETS) },
  },
}
