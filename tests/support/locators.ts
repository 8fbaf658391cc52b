/** Locators and actions for what many screens have. */
import type { Locator, Page } from 'playwright-core'

export const button = (scope: Page | Locator, name: string | RegExp) =>
  scope.getByRole('button', { name, exact: true })

export const composer = (page: Page) => page.getByRole('textbox', { name: 'Ask anything' })
export const replies = (page: Page) => page.locator('[data-role=assistant]')

export async function send(page: Page, text: string) {
  await composer(page).fill(text)
  // Until its model is known, a new page sends nothing.
  if (text) await page.locator('.send-button:enabled').waitFor()
  await page.keyboard.press('Enter')
}

/** Waits until the last reply has ended, which is when its actions can be used. */
export const finished = (page: Page) =>
  replies(page).last().locator('[data-slot=message-actions]:not([inert])').waitFor()
