import { expect, it } from 'vitest'
import { settingsOf } from '../dev/server/routes/bot-settings'
import { bots } from '../dev/server/world/bots'
import { control, openWorkspace, server } from './support/world'

const botsCalled = (name: string) =>
  [...bots(server.state).values()].filter(({ displayName }) => displayName === name)

it('leads a person without a team to a chat with their first bot, over a reload', async () => {
  const page = await openWorkspace({ email: 'kenji@northwind.test', locale: 'en-US' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await page.getByLabel('Team Name').fill('Northwind')
  await press('Create my team')
  await page.getByText('This ID is already taken').waitFor()
  await page.getByLabel('Team Name').fill('Mori & Works')
  await press('Create my team')
  await page.getByText("This ID can't be used").waitFor()
  await page.getByLabel('Team Name').fill('Mori Works')
  await press('Create my team')
  await page.getByText('Setting up your team').waitFor()
  await control('team', { team: 'mori-works', runtime: 'READY' })
  await press('Get Started')
  await press('Next')
  await page.getByPlaceholder('Give your bot a name').fill('Hana')
  await press('Next')
  await page.getByText('Bot record created').waitFor()
  // Opens "/", as the desktop window does, which forgets its address.
  await page.goto(server.url)
  await press('Open Tavro')
  await page.waitForURL(/\/bot\//)
  await page.locator('textarea').first().waitFor()
  expect(botsCalled('Hana')).toHaveLength(1)
  expect(settingsOf(server.state, botsCalled('Hana')[0]!).chat_model_id).toBeTruthy()
})

it('leads each new team to a bot of its own, also after a reload', async () => {
  const page = await openWorkspace({ email: 'marta@northwind.test', locale: 'en-US' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await press('Get Started')
  await press('Next')
  await page.getByPlaceholder('Give your bot a name').fill('Hana')
  await press('Next')
  await page.getByRole('button', { name: 'Open Tavro' }).waitFor()
  await page.evaluate(() => {
    const key = 'tavro.current_team_id'
    // The seeded teams of one owner differ in the last digit.
    localStorage.setItem(
      key,
      localStorage.getItem(key)!.replace(/.$/, (digit) => (digit === '2' ? '3' : '2')),
    )
  })
  await page.goto(server.url)
  await press('Get Started')
  await press('Next')
  await page.getByPlaceholder('Give your bot a name').waitFor()
})

it('keeps the form of a refused bot, and creates it with its computer and grant on the next try', async () => {
  await control('capabilities', { cloud_runtime: true })
  await control('fail', {
    call: 'POST /api/tavro/bots',
    status: 409,
    body: { code: 'workspace.resource_quota_exceeded' },
  })
  const page = await openWorkspace({ path: '/settings/bots' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await press('New Bot')
  await page.getByPlaceholder('Give your bot a name').fill('Mira')
  await expect.poll(() => page.getByLabel('URL Name').inputValue(), { timeout: 15_000 }).toBe('mira-2')
  await page.getByRole('switch', { name: 'Memory' }).click()
  await press('Add')
  await page.getByRole('radio', { name: 'Everyone' }).click()
  await press('Save')
  await press('New Bot')
  await press('Back to form')
  await page.getByRole('group', { name: 'Everyone' }).waitFor()
  await press('New Bot')
  await page.waitForURL(/\/settings\/bots\/mira-2/)
  // Going back skips the form.
  await page.getByText('Bots', { exact: true }).waitFor()

  const [, bot, ...others] = botsCalled('Mira')
  expect(others).toEqual([])
  expect(bot).toMatchObject({ status: 'ready', grants: [{ userId: 'everyone', permissions: ['chat'] }] })
  expect(settingsOf(server.state, bot!).memory_enabled).toBe(false)
})

it('shows the creation that an expired sign-in has interrupted, and makes one bot', async () => {
  const page = await openWorkspace({ path: '/settings/bots/new' })
  await page.getByPlaceholder('Give your bot a name').fill('Hana')
  const submit = page.getByRole('button', { name: 'New Bot', exact: true })
  await expect.poll(() => submit.isEnabled(), { timeout: 15_000 }).toBe(true)
  await control('expire')
  await submit.click()
  await page.locator('#login-identifier').fill('elena@northwind.test')
  await page.keyboard.press('Enter')
  await page.locator('#password').fill(server.state.options.password)
  await page.keyboard.press('Enter')
  await page.waitForURL(/\/settings\/bots\/new\/progress/)
  await page.waitForURL(/\/settings\/bots\/hana/)
  expect(botsCalled('Hana')).toHaveLength(1)
})
