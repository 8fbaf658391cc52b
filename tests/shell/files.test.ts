/** A bot's files in the desktop window. */
import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { PAGE_FOLDER, startTestServer, type TestServer } from '../support/browser'
import { chooseInRowMenu, editorText, hostileFiles, openFile, typeAtTheEnd } from '../support/files'
import { startTestShell } from './support'

const SITE = 'https://example.com/'

let server: TestServer
let shell: Awaited<ReturnType<typeof startTestShell>>

/**
 * Sends one command to the test server and hands back its parsed JSON answer. `server` is read at
 * call time, so this works only once `beforeAll` has set it.
 */
const control = async (command: object) =>
  (await fetch(`${server.url}/__control`, { method: 'POST', body: JSON.stringify(command) })).json()

beforeAll(async () => {
  server = await startTestServer()
  shell = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER })
  const body = JSON.stringify({ email: 'elena@northwind.test', password: server.state.options.password })
  await shell.page.getByRole('button', { name: 'Google' }).waitFor()
  // The login is fetched from inside the page, so the session cookie goes to the shell and not to
  // Node. The empty `then` keeps the Response out of what `evaluate` has to bring back.
  await shell.page.evaluate(
    (login) => fetch('/api/v1/auth/login', { method: 'POST', body: login }).then(() => {}),
    body,
  )
  // The page was loaded before there was a session, so it has to load again to come up signed in.
  await shell.page.goto(`${shell.platform.pageOrigin}/`)
})
afterAll(async () => {
  await shell?.close()
  await server?.close()
})

it('saves an edit by its shortcut, and downloads the file', async () => {
  const { page } = shell
  await openFile(page, 'brand/voice.md')
  await typeAtTheEnd(page, '3. 日本語')
  await page.keyboard.press('Control+s')
  await page.getByText('File saved').waitFor()
  // Listening starts before the menu is used; the other way round, the event could pass before
  // anybody waits for it.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    chooseInRowMenu(page, 'voice.md', 'Download'),
  ])
  expect(download.suggestedFilename()).toBe('voice.md')
  expect(readFileSync(await download.path(), 'utf8')).toMatch(/Then stop\.\n3\. 日本語$/)
})

it('shows hostile files, none of which reaches the page, the API or the system browser', async () => {
  const { page, opened, platform } = shell
  // Both addresses built into the files can be observed: calls to the first are recorded by the
  // test server, and `SITE` would turn up in `opened`.
  const files = hostileFiles(`${platform.pageOrigin}/api/tavro/hostile`, SITE)
  for (const [name, content] of Object.entries(files)) {
    await control({
      do: 'file',
      bot: 'mira',
      path: `/data/${name}`,
      base64: Buffer.from(content).toString('base64'),
    })
  }

  await openFile(page, 'hostile.html')
  await page.getByRole('button', { name: 'Open preview to the side' }).click()
  await page.frameLocator('iframe[title="HTML preview"]').getByText('To the end').click()
  for (const name of ['page.pdf', 'hostile.pdf']) {
    await chooseInRowMenu(page, name, 'Open')
    await page.locator(`iframe[title="${name}"]`).waitFor()
  }
  await openFile(page, 'hostile.svg')
  await editorText(page).getByText('onload').waitFor()
  await openFile(page, 'hostile.docx')
  const paper = page.frameLocator('iframe[title="hostile.docx"]')
  await paper.getByText('Run it').click()
  // Checked before the click on 'Source', the first action here that is expected to add an
  // address.
  expect(opened).toEqual([])

  await paper.getByText('Source').click()
  // Compares the whole list, so a second address, even a late one from the files before, fails
  // here.
  await expect.poll(() => opened).toEqual([SITE])
  expect(await control({ do: 'calls', call: '* /api/tavro/hostile' })).toEqual({ calls: [] })
  expect(await page.title()).not.toBe('taken')
})
