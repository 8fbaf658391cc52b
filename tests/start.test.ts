/** Failing calls during start, sign-in and sign-out, and that nobody sees another user's data. */
import type { Page, Request } from 'playwright-core'
import { expect, it } from 'vitest'
import { storedOnDevice } from './support/device'
import { button, composer } from './support/locators'
import { browser, control, openWorkspace, server } from './support/world'

const form = (page: Page) => page.locator('#login-identifier')

async function open(path: string): Promise<Page> {
  const context = await browser.newContext({ reducedMotion: 'reduce' })
  const page = await context.newPage()
  await page.goto(server.url + path)
  return page
}

async function enterPassword(page: Page, name: string) {
  await form(page).click()
  await page.keyboard.type(name)
  await page.keyboard.press('Enter')
  await page.locator('#password').click()
  await page.keyboard.type(server.state.options.password)
  await page.keyboard.press('Enter')
}

it.each([{ status: 500 }, { drop: 'before' }])('signs nobody out because of %o', async (fault) => {
  const page = await openWorkspace({ path: '/logo.svg' })
  const seen: string[] = []
  page.on('framenavigated', (frame) => seen.push(new URL(frame.url()).pathname))
  for (const call of ['v1/users/me', 'v1/teams', 'v1/teams/*/runtime', 'tavro/users/me', 'tavro/bots']) {
    await control('fail', { call: `GET /api/${call}`, times: 3, ...fault })
    await page.goto(`${server.url}/bot/atlas`)
    await composer(page).waitFor()
    await control('heal')
  }
  expect(seen).not.toContain('/login')
})

it('says that the server hangs, and goes on when it wakes', async () => {
  const page = await openWorkspace({ path: '/logo.svg' })
  await control('fail', { call: 'GET /api/v1/teams', delay: 'release' })
  await page.goto(server.url)
  await page.getByRole('status', { name: 'Loading' }).waitFor()
  await page.getByText('The server took too long to respond').waitFor()
  await control('release')
  await composer(page).waitFor()
})

it('says that its code is missing, and has it at the next press', async () => {
  const page = await openWorkspace({ path: '/logo.svg' })
  const fail = (name: string) => page.route(`**/assets/${name}`, (route) => route.fulfill({ status: 500 }))
  await fail('start-*.js')
  await fail('panel-files-*.js')
  await page.goto(`${server.url}/bot/atlas`)
  await page.getByText('Tavro could not start').waitFor()
  await page.unroute('**/assets/start-*.js')
  await page.getByRole('button', { name: 'Reload' }).click()

  await composer(page).waitFor()
  await page.getByRole('button', { name: 'Files', exact: true }).click()
  const failure = page.getByRole('region', { name: 'Notifications' }).getByText('Failed to load')
  await failure.waitFor()
  await page.unroute('**/assets/panel-files-*.js')
  await page.getByRole('button', { name: 'Files', exact: true }).click()
  await page.getByRole('treeitem', { name: 'harbour' }).waitFor()
  await failure.waitFor({ state: 'detached' })
})

it.each([500, 200])('never draws the page without its style sheet, answered with %i', async (status) => {
  const page = await openWorkspace({ path: '/logo.svg' })
  await page.route('**/assets/start-*.css', (route) =>
    route.fulfill({ status, contentType: 'text/html', body: '<!doctype html>' }),
  )
  await page.goto(`${server.url}/bot/atlas`)
  await page.getByText('Tavro could not start').waitFor()
  await page.unroute('**/assets/start-*.css')
  await button(page, 'Reload').click()
  await composer(page).waitFor()
})

it('opens what was asked for when its code has failed to load once', async () => {
  const page = await openWorkspace({ path: '/settings/runtimes' })
  await page.getByRole('heading', { name: 'Computers', level: 1 }).waitFor()
  await page.route('**/assets/keyboard-shortcuts-*.js', (route) => route.abort(), { times: 1 })
  await button(page, 'Keyboard').click()
  await page.getByRole('heading', { name: 'Keyboard', level: 1 }).waitFor()
})

it('stays as it is when code fails to load while the server is gone', async () => {
  const page = await openWorkspace({ path: '/logo.svg' })
  await page.route('**/assets/chat-transcript-*.js', (route) => route.abort())
  await page.goto(`${server.url}/bot/atlas`)
  const chat = page.getByRole('button', { name: 'The lines of the Aurora' }).first()
  await chat.waitFor()
  await page.route('**', (route) => route.abort('connectionrefused'))
  await chat.click()
  await page.getByRole('region', { name: 'Notifications' }).getByText('Failed to load').waitFor()
  await page.unrouteAll()
  await chat.click()
  await button(page, 'Retry').click()
  await page.locator('[data-role=user]').first().waitFor()
})

it('tells of a dialog and of an editor whose code is missing, and shows them at the next press', async () => {
  const page = await openWorkspace({ path: '/settings/bots/atlas?tab=mcp' })
  const [dialogCode, editorCode] = ['**/assets/folder-create-dialog-*.js', '**/assets/code-editor-*.js']
  for (const code of [dialogCode, editorCode]) await page.route(code, (route) => route.abort())
  await button(page, 'Import').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByText('Failed to load').waitFor()
  await page.unroute(editorCode)
  await dialog.getByText('Failed to load').click()
  await dialog.locator('.monaco-editor').waitFor()

  await page.goto(`${server.url}/bot/atlas`)
  await button(page, 'New folder').click()
  const failure = page.getByRole('region', { name: 'Notifications' }).getByText('Failed to load')
  await failure.waitFor()
  await page.unroute(dialogCode)
  await button(page, 'New folder').click()
  await dialog.getByLabel('Name').waitFor()
  await failure.waitFor({ state: 'detached' })
})

it('lets nobody see the former person, even when a call fails then', async () => {
  const page = await openWorkspace({ path: '/bot/atlas' })
  await composer(page).click()
  await page.keyboard.type('Salaries of 2026')
  await expect.poll(() => storedOnDevice(page)).toContain('Salaries')
  await control('expire')
  await page.reload()
  await form(page).waitFor()
  await control('fail', { call: 'GET /api/v1/users/me', times: 2 })
  await enterPassword(page, 'kenji')
  await page.getByText('Something went wrong on the server').first().waitFor()
  // A reload at this moment must not open the workspace as that of the former user.
  await page.goto(`${server.url}/bot/atlas`)
  await page.waitForURL('**/create-team')
  await expect.poll(() => storedOnDevice(page)).not.toMatch(/elena|Salaries/i)
})

it('never calls an accepted code wrong: the next try repeats only what failed', async () => {
  await control('sign-in-settings', { login_method: 'email' })
  const page = await open('/login')
  await form(page).click()
  await page.keyboard.type('elena@northwind.test')
  await page.keyboard.press('Enter')
  await page.getByText('We sent a 6-digit code').waitFor()
  const { email_code: code } = await control('codes', { user: 'elena' })
  await control('fail', { call: 'GET /api/v1/teams' })
  await page.locator('[data-slot=input-otp]').click()
  await page.keyboard.type(String(code))
  await page.getByText('Something went wrong on the server').waitFor()
  await page.getByRole('button', { name: 'Verify' }).click()
  await composer(page).waitFor()
  expect(await page.getByText('Something went wrong on the server').count()).toBe(0)
  expect((await control('calls', { call: 'POST /api/v1/auth/email-code/verify' })).calls).toHaveLength(1)
})

it('gives the key in an import link to nobody', async () => {
  const payload = Buffer.from('{"api_key":"sk-secret"}').toString('base64url')
  const context = await browser.newContext({ reducedMotion: 'reduce' })
  const page = await context.newPage()
  const told: string[] = []
  page.on('request', (request: Request) => told.push(request.url(), request.headers().referer ?? ''))
  await page.goto(`${server.url}/providers/connect#payload=${payload}`)
  await form(page).waitFor()
  expect(page.url()).toBe(`${server.url}/login`)

  // An older version may have left this address in the history.
  await page.goto(`${server.url}/login?return_to=/providers/connect%23payload=x`)
  await page.getByRole('button', { name: 'Sign in with Google' }).click()
  await page.waitForURL('**/auth/oauth/google/login*')
  expect(new URL(page.url()).searchParams.get('return_to')).toBe(`${server.url}/login`)
  expect(told.filter((text) => text.replace(/#.*/, '').includes(payload))).toEqual([])
})

it('takes the key of an import link out of the address before the server has answered', async () => {
  const link = {
    kind: 'tavro-provider-import',
    v: 1,
    base_url: 'https://relay.example',
    api_key: 'sk-secret',
  }
  const payload = Buffer.from(JSON.stringify(link)).toString('base64url')
  const page = await openWorkspace({ path: '/logo.svg' })
  await control('fail', { call: 'GET /api/v1/teams', status: 503, times: 3 })
  await page.goto(`${server.url}/providers/connect#payload=${payload}`)
  await page.getByText('Something went wrong on the server').waitFor()
  expect(page.url()).toBe(`${server.url}/providers/connect`)
  // The same link once more, in the address bar of the page that still waits.
  await page.evaluate((hash) => (location.hash = hash), `payload=${payload}`)
  expect(page.url()).toBe(`${server.url}/providers/connect`)
  await page.getByText('••••cret').waitFor()
  expect(await page.evaluate(() => JSON.stringify(history.state))).not.toContain(payload)
})

it('shows an invitation to somebody whose sign-in has expired', async () => {
  const page = await openWorkspace({ path: '/bot/atlas' })
  await composer(page).waitFor()
  await control('expire')
  const [invitation] = (await control('invitations')) as unknown as { email: string; path: string }[]
  await page.goto(server.url + invitation!.path)
  await page.getByText(`This invitation is for ${invitation!.email}.`).waitFor()
  // The workspace behind the invitation learns of the expiry, too.
  await expect
    .poll(async () => (await control('calls', { call: 'GET /api/tavro/bots' })).calls)
    .not.toHaveLength(0)
  await page.getByRole('button', { name: 'Sign In' }).click()
  await expect.poll(() => form(page).inputValue()).toBe(invitation!.email)
})

it('leads back to the same chat, with the text that stood there, after an expired sign-in', async () => {
  const page = await openWorkspace({ path: '/bot/atlas' })
  const title = 'Berth allocation test fails on Mondays'
  const chat = page.getByRole('tab', { name: title, selected: true })
  await page.locator('[data-slot=sidebar-session-row]', { hasText: title }).click()
  await chat.waitFor()
  await composer(page).click()
  await page.keyboard.type('Ask for the tide tables')
  const otherWindow = await page.context().newPage()
  await otherWindow.goto(`${server.url}/bot/mira`)
  await composer(otherWindow).waitFor()
  await control('expire')
  await control('drop')
  await Promise.all([form(page).waitFor(), form(otherWindow).waitFor()])
  await enterPassword(page, 'elena')
  await chat.waitFor()
  await expect.poll(() => composer(page).inputValue()).toBe('Ask for the tide tables')
  await page.waitForURL('**/bot/atlas')

  // A page of this browser always counts as focused.
  await otherWindow.evaluate(() => window.dispatchEvent(new Event('focus')))
  await otherWindow.waitForURL('**/bot/mira')
})

it('leads on to the page that was pressed, when the sign-in turns out to have expired', async () => {
  const page = await openWorkspace({ path: '/settings/runtimes' })
  const expired = page.waitForResponse((answer) => answer.status() === 401)
  await page.route('**/about-*.js', (route) => expired.then(() => route.continue()))
  await button(page, 'About').click()
  await control('expire')
  // The page looks for news when the user comes back to it.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await form(page).waitFor()
  await enterPassword(page, 'elena')
  await page.waitForURL('**/settings/about')
})

it('leads somebody else to their own bot after an expired sign-in', async () => {
  const page = await openWorkspace({ path: '/bot/juno' })
  await composer(page).waitFor()
  await control('expire')
  await page.reload()
  await form(page).waitFor()
  await enterPassword(page, 'tomas')
  await composer(page).waitFor()
  await page.waitForURL('**/bot/mira')
})
