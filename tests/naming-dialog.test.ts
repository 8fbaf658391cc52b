/*
 * Checks that the dialogs for naming a folder neither lose a typed name nor mix up two of them
 * when the server is slow or refuses. Each test holds back the call that makes the folder, acts on
 * the dialog in the meantime, and then releases the answer. The hold has to be set before Enter
 * sends the name.
 */
import { expect, it } from 'vitest'
import { button, composer } from './support/locators'
import { control, openWorkspace } from './support/world'

it('keeps the name of a folder that could not be made', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  await composer(page).waitFor()
  await button(page, 'Files').click()
  await button(page, 'New Folder').first().click()
  const dialog = page.getByRole('dialog')
  await page.keyboard.type('Tide tables')
  await control('fail', { call: 'POST /api/tavro/bots/*/container/fs/mkdir', delay: 'release', status: 503 })
  await page.keyboard.press('Enter')
  // Escape is pressed while the call is under way. Once the call has failed, the dialog has to be
  // usable, still with the name.
  await page.keyboard.press('Escape')
  await control('release')
  await expect.poll(() => button(dialog, 'Cancel').isEnabled()).toBe(true)
  expect(await dialog.getByRole('textbox').inputValue()).toBe('Tide tables')
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

it.each([
  ['makes', {}, 'Folder created'],
  ['refuses', { status: 503 }, 'Failed to create folder: '],
])(
  'takes the name of another folder while a slow server still %s the one before',
  async (_case, end, says) => {
    const page = await openWorkspace({ path: '/bot/mira' })
    const name = page.getByRole('dialog').getByRole('textbox').first()
    await button(page, 'New folder').click()
    await name.click()
    await page.keyboard.type('Tides')
    // An empty `end` lets the held call succeed, while a status makes it fail. Either way, the
    // late answer must leave the second name alone.
    await control('fail', { call: 'POST /api/tavro/bots/*/workdirs', delay: 'release', ...end })
    await page.keyboard.press('Enter')
    await page.keyboard.press('Escape')
    await button(page, 'New folder').click()
    await name.click()
    await page.keyboard.type('Pilots')
    await control('release')
    await page.getByText(says).waitFor()
    expect(await name.inputValue()).toBe('Pilots')
  },
)
