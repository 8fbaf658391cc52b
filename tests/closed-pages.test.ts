/**
 * Closed screens leave memory, since the window stays open for days. `npm run bench scenes rounds` tours every screen.
 */
import { expect, it } from 'vitest'
import { navigate } from './screens/program'
import { button, composer } from './support/locators'
import { openWorkspace } from './support/world'

it('lets go of a settings page and its dialog once they are closed', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  const dialog = page.getByRole('dialog')
  await composer(page).waitFor()
  const visits = await page.evaluateHandle((): WeakRef<Element>[] => [])

  for (let visit = 0; visit < 3; visit++) {
    await navigate(page, '/settings/billing')
    await button(page, 'View grants').click()
    await dialog.waitFor()
    await visits.evaluate((refs) =>
      refs.push(new WeakRef(document.querySelector('[data-desktop-preview-overlay] main')!)),
    )
    await page.keyboard.press('Escape')
    await dialog.waitFor({ state: 'detached' })
    await navigate(page, '/bot/mira')
    await composer(page).click()
  }

  async function keptPages() {
    await page.requestGC()
    return visits.evaluate((refs) => refs.filter((ref) => ref.deref()).length)
  }
  // The browser itself may keep one element, such as the one that was clicked last.
  await expect.poll(keptPages).toBeLessThanOrEqual(1)
})
