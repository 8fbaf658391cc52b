/** The form of a new bot: what was entered there outlives a creation that fails. */
import { expect, it } from 'vitest'
import { bots } from '../dev/server/world/bots'
import { button } from './support/locators'
import { control, openWorkspace, server } from './support/world'

it('has the values of a refused request again, and makes a bot of them', async () => {
  const page = await openWorkspace({ path: '/settings/bots' })
  const name = page.getByPlaceholder('Give your bot a name')
  // The first switch of the form is on at the start, so the click below turns it off, and `false`
  // further down shows that this choice was kept as well.
  const memory = page.getByRole('switch').first()
  await button(page, 'New Bot').click()
  await name.fill('Hana')
  await memory.click()

  await control('fail', { call: 'POST /api/tavro/bots', delay: 'release', status: 503 })
  await button(page, 'New Bot').click()
  await page.waitForURL(/progress/)
  // The progress page is left before the answer is released, so the failure arrives while another
  // page is shown.
  await button(page, 'Bots').click()
  await control('release')
  await page.getByText('Setup failed').waitFor()

  await button(page, 'New Bot').click()
  await expect.poll(() => name.inputValue()).toBe('Hana')
  expect(await memory.getAttribute('aria-checked')).toBe('false')
  await button(page, 'New Bot').click()
  await page.waitForURL(/bots\/hana/)
  // The refused request must not leave a bot behind, so exactly one has this name after the second
  // try.
  expect([...bots(server.state).values()].filter(({ displayName }) => displayName === 'Hana')).toHaveLength(1)
})

it('saves what was chosen when one leaves a failed workspace by the sidebar', async () => {
  const page = await openWorkspace({ path: '/settings/bots/new' })
  await page.getByPlaceholder('Give your bot a name').fill('Runa')
  await button(page, 'Add').click()
  await page.getByText('Everyone', { exact: true }).click()
  await button(page, 'Save').click()

  await control('fail-build')
  await button(page, 'New Bot').click()
  await button(page, 'Retry workspace').waitFor()
  // Only the workspace failed, and the bot already exists on the server. Leaving by the sidebar
  // instead of a retry still has to save the access that was chosen in the form.
  await button(page, 'Providers').click()
  const runa = [...bots(server.state).values()].find(({ displayName }) => displayName === 'Runa')
  await expect.poll(() => runa?.grants).toMatchObject([{ userId: 'everyone', permissions: ['chat'] }])
})
