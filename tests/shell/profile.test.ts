/** The data that the application keeps on this computer, and what goes with a person. */
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promiseTimeout } from '@vueuse/core'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { expireSessions } from '../../dev/server/world/accounts'
import { computerAccess, computers } from '../../dev/server/world/computers'
import { createSecureStorage, newKey } from '../../src/main/platform/chromium/secure-storage'
import { PAGE_FOLDER, startTestServer, type TestServer } from '../support/browser'
import { storedOnDevice } from '../support/device'
import { startTestShell, temporaryFolder, type TestShellOptions } from './support'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server?.close())

/**
 * Starts a shell that is closed when the test finishes, and waits for the sign-in page. It suits
 * only starts where nobody is signed in yet, since that button would otherwise not come.
 */
async function start(options: Partial<TestShellOptions>) {
  const shell = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER, ...options })
  onTestFinished(shell.close)
  await shell.page.getByRole('button', { name: 'Google' }).waitFor()
  return shell
}

/**
 * Signs in by a fetch from the page, then loads `path` so that the application starts with the new
 * session. The default is the address at the time of the call. It returns once the name is shown.
 */
async function signIn(page: Page, email: string, name: string, path = page.url()) {
  const body = JSON.stringify({ email, password: server.state.options.password })
  await page.evaluate(
    (login) => fetch('/api/v1/auth/login', { method: 'POST', body: login }).then(() => {}),
    body,
  )
  await page.goto(path)
  await page.getByText(name).first().waitFor()
}

async function startSignedIn(options: Partial<TestShellOptions>) {
  const shell = await start(options)
  await signIn(shell.page, 'elena@northwind.test', 'Elena Krüger')
  return shell
}

/** Reads a file; empty if it has gone, since a running browser may remove it after the listing. */
function bytesOf(path: string) {
  try {
    return readFileSync(path)
  } catch (error) {
    // Only a missing file counts as empty; other errors, such as a refused permission, still fail
    // the test.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return Buffer.alloc(0)
    throw error
  }
}

/** Finds the files that hold one of the texts. The browser stores a text in one or in two bytes a letter. */
function filesHolding(folder: string, texts: string[]) {
  // Each text is searched for as UTF-8 and as UTF-16: 'ab' is the bytes 61 62 in the one and 61 00
  // 62 00 in the other.
  const forms = texts.flatMap((text) => [Buffer.from(text), Buffer.from(text, 'utf16le')])
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => {
      const bytes = bytesOf(path)
      return forms.some((form) => bytes.includes(form))
    })
}

it('removes what is stored of somebody who signs out, but the preferences', async () => {
  const { page } = await startSignedIn({})
  const draft = 'Mend the lamps'
  await page.getByRole('textbox', { name: 'Ask anything' }).fill(draft)
  await page.evaluate(() => localStorage.setItem('theme', 'dark'))
  // Both texts have to be stored first. Otherwise their absence after the sign-out would prove
  // nothing.
  for (const text of [draft, 'Elena']) await expect.poll(() => storedOnDevice(page)).toContain(text)

  await page.getByRole('button', { name: /Elena Krüger/ }).click()
  await page.getByRole('menuitem').last().click()
  await page.getByRole('button', { name: 'Google' }).waitFor()
  expect(await storedOnDevice(page)).not.toMatch(/Mend the lamps|elena/i)
  expect(await page.evaluate(() => localStorage.getItem('theme'))).toBe('dark')
})

it('forgets somebody whose sign-in has expired once another person signs in', async () => {
  const { page } = await startSignedIn({})
  const arranged = 'Fj5tRm8dWs'
  await page.evaluate((name) => localStorage.setItem('bot-order', `["${name}"]`), arranged)
  // Ends the sessions on the server alone; the page finds out at the reload.
  expireSessions(server.state)
  await page.reload()
  await page.getByRole('button', { name: 'Google' }).waitFor()
  // The expiry by itself removes nothing. What was stored goes when a different person signs in.
  expect(await page.evaluate(() => localStorage.getItem('bot-order'))).toContain(arranged)
  await signIn(page, 'tomas@northwind.test', 'Tomás Silva')
  // The spread copies each stored key with its value, so a trace in the name of a key is found as
  // well.
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage }))).not.toMatch(/Fj5tRm8dWs|elena/)
})

it('keeps what is typed after a sign-out of which the server has not heard', async () => {
  const userDataFolder = temporaryFolder()
  // Registered before the shell starts. Vitest runs these callbacks in reverse order, so the
  // folder is removed after the shell has closed.
  onTestFinished(() => rmSync(userDataFolder, { recursive: true, force: true }))
  const first = await startSignedIn({
    userDataFolder,
    // Wraps the shell's own fetch and fails the sign-out alone. The page then shows nobody signed
    // in, while the server has not been told.
    abilities: ({ fetch }) => ({
      fetch: (url, init) =>
        url.endsWith('/auth/logout') ? Promise.reject(new Error('The server is away')) : fetch(url, init),
    }),
  })
  const { page } = first
  await page.getByRole('button', { name: /Elena Krüger/ }).click()
  await page.getByRole('menuitem').last().click()
  await page.getByRole('button', { name: 'Google' }).waitFor()
  // Gives the address explicitly, because after the sign-out the page may no longer be at the
  // start page.
  await signIn(page, 'elena@northwind.test', 'Elena Krüger', first.platform.pageOrigin)
  const draft = 'Mend the lamps'
  await page.getByRole('textbox', { name: 'Ask anything' }).fill(draft)
  // Waits until the draft is in some file on disk, whichever the browser chose, before the shell
  // is closed.
  await expect.poll(() => filesHolding(userDataFolder, [draft])).not.toEqual([])
  await first.close()

  // Not by `start`, which waits for the sign-in button: this shell comes up with the person still
  // signed in.
  const second = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER, userDataFolder })
  onTestFinished(second.close)
  const field = second.page.getByRole('textbox', { name: 'Ask anything' })
  await expect.poll(() => field.inputValue()).toBe(draft)
})

it('lends this computer only where its key can be kept, allows one bot on it, and removes it', async () => {
  // The storage gets a function that reads this variable, so setting it later gives the running
  // shell a key without a new start.
  let key: Uint8Array | undefined
  // Starts as true so that the check below also fails if `abilities` has not been called at all.
  let isSecureByItself = true
  const { page, platform } = await startSignedIn({
    abilities({ secureStorage }) {
      isSecureByItself = secureStorage!.isAvailable()
      return { secureStorage: createSecureStorage(() => key) }
    },
  })
  expect(isSecureByItself).toBe(false)
  platform.windows()[0]!.send('renderer:navigate', '/settings/runtimes')
  const dialog = page.getByRole('dialog')
  const row = page.getByRole('group', { name: 'Studio' })
  await page.getByRole('switch', { name: 'Let Bots use this computer' }).click()
  const name = dialog.getByLabel('Computer name')
  // Two spaces count as no name and are refused in the dialog. ' Studio ' is accepted, and the row
  // is later found as 'Studio', without the spaces.
  await name.fill('  ')
  await name.press('Enter')
  await dialog.getByText('Enter a computer name').waitFor()
  await name.fill(' Studio ')
  await name.press('Enter')
  // There is no key yet, so the attempt has to fail, and the server must not have been left with a
  // computer.
  await page.getByText('Couldn’t make this computer available').first().waitFor()
  expect(computers(server.state).size).toBe(0)

  key = newKey()
  // The dialog is still open after the failure, and the same entry goes through now that there is
  // a key.
  await dialog.getByRole('button', { name: 'Make available' }).click()
  await dialog.getByRole('switch', { name: 'Mira', checked: false }).click()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await row.getByText('Ready').waitFor()
  // Any total of one digit will do, but exactly one bot must be allowed; the server's own record
  // is compared next.
  await row.getByText(/1\/\d bots/).waitFor()
  expect(computerAccess(server.state).size).toBe(1)
  await page.getByText('No other computers connected').waitFor()

  await row.getByRole('switch').click()
  await row.getByText('Paused', { exact: true }).waitFor()
  // The button in the row opens a dialog, and the one of the same name there confirms.
  await row.getByRole('button', { name: 'Disconnect' }).click()
  await dialog.getByRole('button', { name: 'Disconnect' }).click()
  await page.getByText('Off', { exact: true }).waitFor()
  await expect.poll(() => computers(server.state).size).toBe(0)
})

it('has the last letters again when it is told to end while somebody types', async () => {
  const userDataFolder = temporaryFolder()
  onTestFinished(() => rmSync(userDataFolder, { recursive: true, force: true }))
  const first = await startSignedIn({ userDataFolder })
  const draft = 'Mend the lamps'
  await first.page.getByRole('textbox', { name: 'Ask anything' }).pressSequentially(draft)
  // Nothing waits for the draft to be stored, so whatever is unsaved after the last key has to be
  // written while the shell ends.
  await first.close()

  const second = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER, userDataFolder })
  onTestFinished(second.close)
  const field = second.page.getByRole('textbox', { name: 'Ask anything' })
  await expect.poll(() => field.inputValue()).toBe(draft)
})

it('has a half-written text again beside a very long one', async () => {
  const { page } = await startSignedIn({})
  const field = page.getByRole('textbox', { name: 'Ask anything' })
  await field.fill('Mend the lamps')
  // The short draft has to be stored before the long text is put beside it.
  await expect.poll(() => storedOnDevice(page)).toContain('Mend the lamps')
  await page.evaluate(async () => {
    // Opened without a version, so an existing database is taken as it is. One newly made here
    // would have no `values` store, and the transaction would throw.
    const opening = indexedDB.open('tavro-large-values')
    await new Promise((resolve) => opening.addEventListener('success', resolve))
    const transaction = opening.result.transaction('values', 'readwrite')
    // The text has 14 characters and is repeated a million times, which makes 14 million.
    transaction.objectStore('values').put('A pasted log. '.repeat(1_000_000), 'kept:long')
    // Waits for the whole transaction and not just for the `put`, since the value is committed
    // only then.
    await new Promise((resolve) => transaction.addEventListener('complete', resolve))
    opening.result.close()
  })
  await page.reload()
  await expect.poll(() => field.inputValue()).toBe('Mend the lamps')
})

it('has text and agent of an unsent message again two seconds later, when the browser is killed', async () => {
  const userDataFolder = temporaryFolder()
  onTestFinished(() => rmSync(userDataFolder, { recursive: true, force: true }))
  const first = await startSignedIn({ userDataFolder })
  const { page } = first
  await page.getByRole('button', { name: /^Switch bot/ }).click()
  await page.getByRole('menuitem', { name: 'Atlas' }).click()
  await page.getByRole('button', { name: /^Agent/ }).click()
  await page.getByRole('menuitemradio', { name: /Codex/ }).click()
  await page.getByRole('textbox', { name: 'Ask anything' }).fill('Mend the lamps')
  // The time within which text and agent must have been stored. The crash after it leaves no
  // chance for a last save.
  await promiseTimeout(2000)
  const session = await page.context().newCDPSession(page)
  session.send('Browser.crash').catch(() => {})
  await first.ended

  const second = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER, userDataFolder })
  onTestFinished(second.close)
  // Local storage may not have reached the disk, and with it the bot that was chosen last.
  await second.page.getByRole('button', { name: /^Switch bot/ }).click()
  await second.page.getByRole('menuitem', { name: 'Atlas' }).click()
  // The agent was chosen for this bot, so its label can be checked only after switching to the
  // bot.
  await second.page.getByRole('button', { name: /^Agent: Codex/ }).waitFor()
  const field = second.page.getByRole('textbox', { name: 'Ask anything' })
  await expect.poll(() => field.inputValue()).toBe('Mend the lamps')
})
