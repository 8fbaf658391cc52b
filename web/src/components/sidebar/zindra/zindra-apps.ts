/** The two lists of the marketplace view. */
import { appDisplayDescription, appDisplayName, appKey, type AppRecord } from '@/utils/app-records'
import { matchesSearch } from '@/utils/matches-search'

export function filterInstalledApps<App extends AppRecord>(
  items: readonly App[],
  search: string,
  locale: string,
) {
  return items.filter((app) =>
    matchesSearch(search, [appDisplayName(app, locale), appDisplayDescription(app, locale), app.app_id]),
  )
}

/**
 * The apps of the catalog that are not installed. An installation that is under way or has failed counts as one, since
 * its app is in the installed list.
 */
export function uninstalledApps<App extends AppRecord>(
  catalog: readonly App[],
  installed: readonly AppRecord[],
) {
  const installedKeys = new Set(installed.map(appKey))
  return catalog.filter((app) => !installedKeys.has(appKey(app)))
}
