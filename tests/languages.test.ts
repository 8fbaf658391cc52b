/** The page's language also applies to the texts of libraries: the description of schedules, and the code editor. */
import { it } from 'vitest'
import { fileRow } from './support/files'
import { button } from './support/locators'
import { openWorkspace } from './support/world'

it('describes schedules and names the code editor in Japanese, on a German system', async () => {
  const page = await openWorkspace({ path: '/bot/mira', locale: 'de-DE' })
  await page.evaluate(() => localStorage.setItem('language', 'ja'))
  await page.reload()
  await button(page, 'スケジュール').click()
  await page.getByRole('group', { name: 'Competitor prices' }).getByText('毎週月曜日 09:00').waitFor()

  await button(page, 'ファイル').click()
  await fileRow(page, 'brand').click()
  await fileRow(page, 'voice.md').dblclick()
  await page.locator('.monaco-editor .view-line').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: '切り取り' }).waitFor()
})
