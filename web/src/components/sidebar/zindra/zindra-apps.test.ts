/*
 * Checks the search among installed apps and the removal of installed ones from the catalog.
 */
import { expect, it } from 'vitest'
import { filterInstalledApps, uninstalledApps } from './zindra-apps'

const repos = {
  registry_id: 'tavro',
  app_id: 'repos',
  name: 'Repos',
  translations: { ja: { name: 'Git 連携' } },
}
const mail = { registry_id: 'tavro', app_id: 'smtp', name: 'Mail', description: 'Sends letters' }

// The search ignores case and outer spaces, and "ja-JP" finds the "ja" translation. Description
// and app id count as well, and an empty search keeps both apps.
it.each([
  [' gIT ', 'ja-JP', [repos]],
  ['git', 'en', []],
  ['letters', 'ja', [mail]],
  ['smtp', 'en', [mail]],
  ['', 'en', [repos, mail]],
])('searches "%s" in %s', (search, locale, found) => {
  expect(filterInstalledApps([repos, mail], search, locale)).toEqual(found)
})

it('tells apps of one id apart by their registry', () => {
  expect(uninstalledApps([repos, mail], [repos, { ...mail, registry_id: 'other' }])).toEqual([mail])
})
