/** The two lists of the marketplace view. */
import { appDisplayDescription, appDisplayName, appKey, type AppRecord } from '@/utils/app-records'

export function filterInstalledApps<App extends AppRecord>(
  items: readonly App[],
  search: string,
  locale: string,
) {
  const query = search.trim().toLocaleLowerCase()
  return items.filter((app) =>
    [appDisplayName(app, locale), appDisplayDescription(app, locale), app.app_id ?? ''].some((text) =>
      text.toLocaleLowerCase().includes(query),
    ),
  )
}

/** An installation that is under way or has failed counts too: its app stands in the installed list. */
export function uninstalledApps<App extends AppRecord>(
  catalog: readonly App[],
  installed: readonly AppRecord[],
) {
  const installedKeys = new Set(installed.map(appKey))
  return catalog.filter((app) => !installedKeys.has(appKey(app)))
}
