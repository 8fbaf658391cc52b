import { beforeEach, expect, it } from 'vitest'
import { botIds } from '../dev/server/world/bots'
import { storedOnDevice } from './support/device'
import { button } from './support/locators'
import { control, openWorkspace } from './support/world'

const APPS_TAB = '/settings/bots/mira?tab=apps'

beforeEach(() => control('pace', { factor: 0 }))

it('takes an app with two connectors from the marketplace to the composer', async () => {
  const page = await openWorkspace({ path: `/settings/zindra?botId=${botIds.juno}` })
  await page.getByPlaceholder('Search Apps…').fill('customers')
  await button(page, 'Support desk').click()
  await button(page, 'Install to Bot').click()

  // Juno's workspace is stopped: the server refuses, and the page must not report an installation.
  const dialog = page.getByRole('dialog')
  await dialog.getByText('authorize during installation').first().waitFor()
  await button(dialog, 'Install').click()
  await dialog.getByRole('alert').getByText('Operation failed', { exact: true }).waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })

  // Atlas has a tracker already, so it is disconnected first.
  await page.goto(new URL('/settings/bots/atlas?tab=apps&app=tavro/issue-keeper', page.url()).href)
  await button(page, 'Disconnect').click()
  await button(dialog, 'Disconnect').click()
  await button(page, 'Authorize').waitFor()

  const catalog = page.waitForResponse('**/connectors/catalog')
  await page.goto(new URL(`/settings/zindra/tavro/support-desk?botId=${botIds.atlas}`, page.url()).href)
  await catalog
  await button(page, 'Install to Bot').click()
  const opened = page.waitForEvent('popup')
  await button(dialog, 'Install').click()
  await button(await opened, 'Allow').click()

  const token = dialog.getByLabel('Token', { exact: true })
  await token.fill('trk_wrong')
  expect(await token.getAttribute('type')).toBe('password')
  await token.press('Enter')
  await dialog.getByText('Failed to connect service').waitFor()
  await token.fill('trk_0451')
  await button(dialog, 'Connect').click()
  await button(dialog, 'View bot Apps').click()

  await button(page, 'Support desk').click()
  await button(page, 'Try it').click()
  await expect
    .poll(() => page.locator('textarea:visible').first().inputValue())
    .toContain('test the Support desk App')
  await expect.poll(() => storedOnDevice(page)).toContain('credential_fields')
  expect(await storedOnDevice(page)).not.toContain('trk_0451')
})

it('finishes an install from the column in the background, although its stream is cut', async () => {
  await control('next-script', { hold: true })
  const page = await openWorkspace({ path: '/bot/mira' })
  await page.getByLabel('Zindra', { exact: true }).first().click()
  await button(page.getByRole('listitem').filter({ hasText: 'Flake hunter' }), /^Install/).click()
  await button(page.getByRole('dialog'), 'Install').click()
  await page.getByRole('dialog').getByRole('region').locator('div').first().waitFor()
  await control('drop', { path: `/api/tavro/bots/${botIds.mira}/apps` })
  await page.getByText('Connection to the server was lost').waitFor()
  await button(page, 'Run in background').click()

  const row = page
    .getByRole('region', { name: 'Installed' })
    .getByRole('listitem')
    .filter({ hasText: 'Flake hunter' })
  await row.getByText('Installing').waitFor()
  await control('release-script')
  await page.getByText('Flake hunter installed').first().waitFor()
  await row.getByText('Installing').waitFor({ state: 'detached' })
})

it('gives the focus back to the page after an install', async () => {
  const page = await openWorkspace({ path: `/settings/zindra/tavro/flake-hunter?botId=${botIds.mira}` })
  await button(page, 'Install to Bot').press('Enter')
  await button(page.getByRole('dialog'), 'Install').press('Enter')
  await button(page, 'View bot Apps').press('Escape')
  await button(page, 'Install to Bot').and(page.locator(':focus')).waitFor()
})

it('retries a tool that never installed, and follows the end of a very long log', async () => {
  await control('next-script', { fail: true })
  // The card for a missing tool in the chat opens this address.
  const page = await openWorkspace({ path: `${APPS_TAB}&dependency_id=ffmpeg` })
  const dialog = page.getByRole('dialog')
  await button(page, 'Retry').click()
  await button(dialog, 'Install').click()
  await dialog.getByRole('alert').getByText('Operation failed', { exact: true }).waitFor()

  await control('next-script', { lines: 20_000 })
  await button(dialog, 'Retry').click()
  await dialog.getByText('Entrypoint').waitFor()
  const log = dialog.getByRole('region', { name: 'Operation log' })
  await log.getByText('Linked /opt/tools/bin/ffmpeg').waitFor()
  expect((await log.textContent())?.trim().split('\n')).toHaveLength(2000)
  await expect
    .poll(() => log.evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight))
    .toBeLessThan(24)
  await button(dialog, 'Done').click()
  await button(page, 'Try it').waitFor()
})

it('updates an app, rolls its tool back and uninstalls it', async () => {
  const page = await openWorkspace({ path: `${APPS_TAB}&app=tavro/sheets` })
  const dialog = page.getByRole('dialog')
  await button(page, /^Update: /)
    .first()
    .click()
  await button(dialog, 'Update 2 items').click()
  await button(dialog, 'Done').click()
  await button(page, /^Update: /)
    .first()
    .waitFor({ state: 'detached' })

  await button(page, /^Actions/)
    .last()
    .click()
  await page.getByRole('menuitem', { name: 'Roll back to 3.12.7' }).click()
  await button(dialog, 'Roll back to 3.12.7').click()
  await page.getByText('3.13.1 available').waitFor()

  await button(page, /^Actions/)
    .first()
    .click()
  await page.getByRole('menuitem', { name: 'Uninstall' }).click()
  await dialog.getByText('Will be removed').waitFor()
  await button(dialog, 'Uninstall').click()
  await button(dialog, 'Done').click()
  await button(page, 'Inbox triage').waitFor()
  expect(await button(page, 'Sheets').count()).toBe(0)
})

it('says so when a step of an update fails', async () => {
  await control('next-script', { fail: true })
  const page = await openWorkspace({ path: `${APPS_TAB}&app=tavro/sheets` })
  await button(page, /^Update: /)
    .first()
    .click()
  await button(page.getByRole('dialog'), 'Update 2 items').click()
  await page.getByRole('dialog').getByText('Not every step succeeded').first().waitFor()
})

it('leads back from an app that the marketplace no longer has', async () => {
  const page = await openWorkspace({ path: '/settings/zindra/tavro/gone?botId=mira' })
  await page.getByText('App not found').waitFor()
  await button(page, 'Back to Zindra').click()
  await page.waitForURL(/\/settings\/zindra$/)
})

it('shows a hostile marketplace entry as text, without its links and icon', async () => {
  const markup = '<img src="x" onerror="document.title = `taken`">'
  const script = 'javascript:alert(1)'
  const body = {
    registry_id: 'tavro',
    app_id: 'sheets',
    name: markup,
    description: markup,
    tags: [markup],
    homepage: script,
    repository: 'file:///etc/passwd',
    icon: { card: { digest: '../../users/me' } },
  }
  await control('fail', { call: 'GET /api/tavro/zindra/registries/tavro/apps/sheets', status: 200, body })
  const page = await openWorkspace({ path: '/settings/zindra/tavro/sheets' })
  await page.getByRole('heading', { name: markup }).waitFor()
  await page.getByText(script).waitFor()
  expect(
    await page.locator('img[src="x"], img[src*="users"], a[href^="javascript"], a[href^="file"]').count(),
  ).toBe(0)
})
