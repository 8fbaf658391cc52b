/** The workspace and the settings are accessible in both themes. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { findingsInBothThemes } from './support/findings'
import { openWorkspace } from './support/world'

const expectAccessible = async (page: Page) => expect(await findingsInBothThemes(page)).toEqual([])

it('holds for a chat with open tools, and for its tabs', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await page.getByText('Night shift Wismar').dblclick()
  await page.getByRole('button', { name: 'New Chat' }).first().click()
  await page.getByRole('textbox').fill('tools')
  await page.locator('.send-button:enabled').waitFor()
  await page.keyboard.press('Enter')
  const group = page.getByRole('button', { name: /Explored/ })
  await group.click()
  await group.locator('xpath=following::*[@role="button"]').first().press('Enter')
  await expectAccessible(page)
})

it.each(['appearance', 'keyboard'])('holds for the settings of %s', async (name) => {
  const page = await openWorkspace({ path: `/settings/${name}` })
  await page.getByRole('heading', { level: 1 }).first().waitFor()
  await expectAccessible(page)
})

it.each([
  ['people', 'Amara Okafor'],
  ['profile', 'Link another account'],
])('holds for the settings of %s, once they are read', async (name, text) => {
  const page = await openWorkspace({ path: `/settings/${name}` })
  await page.getByText(text).waitFor()
  await expectAccessible(page)
})
