/** The Agents tab: attaching an external agent, signing it in and setting it up. */
import type { Page } from 'playwright-core'
import { beforeEach, expect, it } from 'vitest'
import { agentIds, agents } from '../dev/server/world/agents'
import { botIds } from '../dev/server/world/bots'
import { storedOnDevice } from './support/device'
import { button } from './support/locators'
import { control, openWorkspace, server } from './support/world'

const ATLAS = '/settings/bots/atlas?tab=agents'
const stored = (name: string) => [...agents(server.state).values()].find(({ record }) => record.name === name)

async function disconnect(page: Page) {
  await button(page, 'Disconnect').click()
  await button(page.getByRole('dialog'), 'Disconnect').click()
}

beforeEach(() => control('pace', { factor: 0 }))

it('installs the tool of a new agent, signs it in by device code, and has it answer in a chat', async () => {
  const page = await openWorkspace({ path: `/settings/bots/mira?tab=agents&addAgent=${botIds.mira}` })
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Name').fill('Night shift')
  await page.keyboard.press('Enter')
  await button(dialog, 'Install and enable').click()
  await button(dialog, 'Done').click()

  await button(page, 'Connect').click()
  const code = await dialog.getByText(/^\w{4}-\w{4}$/).innerText()
  const opened = page.waitForEvent('popup')
  await button(dialog, 'Copy & Open').click()
  const vendor = await opened
  await vendor.getByLabel('One-time code').fill(code)
  await button(vendor, 'Allow').click()
  await page.getByText('Signed in as elena@northwind.test').waitFor()
  await page.getByText('Weekly limit').waitFor()
  expect(await page.getByRole('combobox', { name: 'Authentication' }).isDisabled()).toBe(true)
  expect(page.url()).not.toContain('addAgent')

  await page.goto(new URL('/bot/mira', page.url()).href)
  await page.getByRole('button', { name: /^Agent/ }).click()
  await page.getByRole('menu').getByText('Night shift').click()
  const composer = page.getByRole('textbox', { name: 'Ask anything' })
  await composer.fill('/review')
  await expect.poll(() => button(page, 'Send').isEnabled()).toBe(true)
  await button(page, 'Send').click()
  await page.getByText('I read the changes of this branch').waitFor()
})

it('opens the form of a new agent without a complaint', async () => {
  const page = await openWorkspace({ path: ATLAS })
  const dialog = page.getByRole('dialog')
  const add = button(page, 'Add External Agent')
  await add.waitFor()
  const complaints = await page.evaluateHandle(() => {
    const found: unknown[] = []
    const look = () => document.body.textContent.includes('Select a provider.') && found.push(1)
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true })
    return found
  })
  await add.click()
  await dialog.getByRole('combobox').click()
  await page.getByRole('option').first().waitFor()
  await page.keyboard.press('Escape')
  expect(await complaints.jsonValue()).toEqual([])
})

it('ends a sign-in whose pasted code is wrong, and completes the next', async () => {
  const page = await openWorkspace({ path: `${ATLAS}&openAgent=${agentIds.claude}` })
  const field = page.getByLabel('Authorization code')
  await disconnect(page)
  await button(page, 'Connect').click()
  await field.fill('guessed')
  await field.press('Enter')
  await page.getByRole('alert').getByText('The authorization code is invalid').first().waitFor()

  await button(page, 'Connect').click()
  const opened = page.context().waitForEvent('page')
  await page.getByRole('link', { name: 'Open authorization page' }).click()
  await field.fill(await (await opened).locator('code').innerText())
  await button(page, 'Complete authorization').click()
  await page.getByText('Signed in as elena@northwind.test').waitFor()
})

it('masks keys and secret launch fields, and keeps them off the device', async () => {
  const page = await openWorkspace({ path: `${ATLAS}&openAgent=${agentIds.codex}` })
  await disconnect(page)
  await page.getByRole('combobox', { name: 'Authentication' }).click()
  await page.getByRole('option', { name: 'API Key' }).click()
  await expect.poll(() => stored('Codex')?.record.metadata.auth).toBe('api_key')
  const key = page.getByPlaceholder('Enter the API Key')
  await key.fill('sk-0451')
  expect(await key.getAttribute('type')).toBe('password')
  await key.press('Enter')
  await button(page, 'Replace key').waitFor()
  expect(await key.inputValue()).toBe('')

  await button(page, 'External Agents').last().click()
  await button(page, 'Add External Agent').click()
  await page.getByRole('combobox', { name: 'Provider' }).click()
  await page.getByRole('option', { name: 'Pilot' }).click()
  await button(page.getByRole('dialog'), 'Add External Agent').click()
  const secret = page.getByLabel('API key', { exact: true })
  await secret.fill('pilot-0451')
  expect(await secret.getAttribute('type')).toBe('password')
  await page.evaluate(() => void indexedDB.deleteDatabase('tavro-large-values'))
  await secret.press('Enter')
  await expect.poll(() => stored('Pilot')?.record.metadata.managed?.api_key).toBe('pilot-0451')

  await button(page, 'External Agents').last().click()
  await page.getByRole('group', { name: 'Pilot' }).waitFor()
  expect(await page.getByText('Needs setup').count()).toBe(0)
  await page.reload()
  await expect.poll(() => storedOnDevice(page)).toContain('acp-profiles')
  expect(await storedOnDevice(page)).not.toMatch(/(sk|pilot)-0451/)
})
