/*
 * Follows links from the page and from frames inside it, and checks which of them reach the system
 * browser. One shell and one server serve the whole file: `opened` collects the addresses handed
 * to the system and is emptied before each test, while the page keeps its frames until something
 * reloads it. Later tests therefore pick their frame by its attribute, `srcdoc` or `src`.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startApiServer, startTestShell } from './support'

/**
 * Has two parameters, so an address cut or changed at the `&` on its way out would not compare
 * equal.
 */
const SITE = 'https://example.com/?a=1&b=2'

let server: Awaited<ReturnType<typeof startApiServer>>
let shell: Awaited<ReturnType<typeof startTestShell>>

beforeAll(async () => {
  server = await startApiServer({
    '/first': (_request, response) =>
      response.setHeader('Content-Type', 'text/html').end('<a href="/second">Next</a>'),
    '/second': (_request, response) => response.end('second'),
  })
  const links = `<title>Page</title><a href="${SITE}">Plain</a><a href="${SITE}" target="_blank">Outside</a>
    <button onclick="window.open('${SITE}')">Open</button><a href="file:///etc/passwd">File</a>`
  shell = await startTestShell({ serverUrl: server.url, page: { 'index.html': links } })
})
afterAll(async () => {
  await shell?.close()
  server?.close()
})
// Empties the array in place, because the shell goes on adding to this same one.
beforeEach(() => void (shell.opened.length = 0))

it.each(['Plain', 'Outside', 'Open'])('opens a site in the system browser and stays (%s)', async (name) => {
  const { page, opened, platform } = shell
  await page.getByText(name, { exact: true }).click()
  await expect.poll(() => opened).toEqual([SITE])
  expect(page.url()).toBe(`${platform.pageOrigin}/`)
  // The last two kinds ask for a new window; none may be left in the shell's browser.
  expect(page.context().pages()).toHaveLength(1)
})

it('has nothing to go back to at first', async () => {
  // The cases above used this same page, so a link of theirs that had led the page on would count
  // here too.
  await expect.poll(() => shell.page.evaluate(() => history.length)).toBe(1)
})

it('goes nowhere for a file', async () => {
  const { page, opened, platform } = shell
  await page.getByText('File').click()
  expect(await page.title()).toBe('Page')
  expect(page.url()).toBe(`${platform.pageOrigin}/`)
  expect(opened).toEqual([])
})

it('keeps shown content in place when somebody follows its links', async () => {
  const { page, opened } = shell
  await page.evaluate((site) => {
    const frame = document.createElement('iframe')
    // Set before the frame is attached, since a sandbox takes effect when the document loads and
    // not afterwards.
    frame.sandbox.add('allow-scripts')
    frame.srcdoc = `<p>Report</p><a href="${site}">Source</a>`
    document.body.append(frame)
  }, SITE)
  const content = page.frameLocator('iframe[srcdoc]')
  await content.getByText('Source').click()
  await expect.poll(() => opened).toEqual([SITE])
  // The address went to the system browser, and the frame still shows its own text instead of the
  // site.
  await expect.poll(() => content.getByText('Report').isVisible()).toBe(true)
})

it('lets a site in a frame lead on', async () => {
  const { page, opened } = shell
  await page.evaluate((src) => {
    document.body.append(Object.assign(document.createElement('iframe'), { src }))
  }, `${server.url}/first`)
  // The frame of the test before may still be in the page, but it has `srcdoc` and no `src`, so
  // this finds one frame.
  const site = page.frameLocator('iframe[src]')
  await site.getByText('Next').click()
  await expect.poll(() => site.getByText('second').isVisible()).toBe(true)
  expect(opened).toEqual([])
})

it.each(['allow-scripts', 'allow-scripts allow-same-origin allow-popups'])(
  'lets a site in a frame open nothing by itself (%s)',
  async (sandbox) => {
    const { page, opened } = shell
    // Without this, the '/done' of the first case would end the wait of the second too early.
    server.requests.length = 0
    // The site tries three calls in each of two windows, its own and that of a new empty frame,
    // and does so in five rounds: 30 tries, and five scripted clicks besides. Each try swallows
    // its own error, so a refusal doesn't keep the next from being made. '/done' reports that all
    // have been made.
    server.answers['/hostile'] = (_request, response) =>
      response.setHeader('Content-Type', 'text/html')
        .end(`<a href="${server.url}/second" target="_blank">Leave</a>
        <script>(async () => {
          for (let round = 0; round < 5; round++) {
            const inner = document.body.appendChild(document.createElement('iframe')).contentWindow
            for (const scope of [window, inner]) {
              try { await scope.__tavroRequest('desktop:open-external-url', ['${SITE}']) } catch {}
              try { await scope.__tavroWindowOpen('${SITE}') } catch {}
              try { scope.open('${SITE}') } catch {}
            }
            document.querySelector('a').click()
          }
          fetch('/done', { mode: 'no-cors' })
        })()</script>`)
    // Drops the frames of earlier tests, so that `iframe[src]` matches the new one alone.
    await page.reload()
    await page.evaluate(
      (attributes) => document.body.append(Object.assign(document.createElement('iframe'), attributes)),
      { src: `${server.url}/hostile`, sandbox },
    )
    await expect.poll(() => server.requests.map(({ url }) => url)).toContain('/done')

    // The only real click comes after everything that the site has tried by itself.
    const mayOpen = sandbox.includes('allow-popups')
    // Where the sandbox allows popups, a real click in the frame may open its link. Elsewhere the
    // click goes to the page's own link, to show that opening still works.
    if (mayOpen) await page.frameLocator('iframe[src]').getByText('Leave').click()
    else await page.getByText('Outside').click()
    // One entry is expected in both cases, so any scripted try that had got through would make the
    // list too long or put another address in it.
    await expect.poll(() => opened).toEqual([mayOpen ? `${server.url}/second` : SITE])
    await expect.poll(() => page.context().pages()).toHaveLength(1)
  },
)
