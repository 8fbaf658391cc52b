/** Reads an app's record for the views. Names and identities are the same for installed apps and the marketplace's. */
import type { AppCategory, AppInstallation } from '@tavro/sdk'
import { trimmedText } from './records'
import { dependencyInProgress, dependencyLastError, dependencyUpdateAvailable } from './workspace-dependency'
import { localeKey } from './detect-locale'

interface AppTexts {
  name?: string
  description?: string
}

export interface AppRecord extends AppTexts {
  registry_id?: string
  app_id?: string
  translations?: Record<string, AppTexts | undefined>
}

const translated = (app: AppRecord, field: keyof AppTexts, language: string) =>
  trimmedText(app.translations?.[localeKey(language)]?.[field]) || trimmedText(app[field])

export const appDisplayName = (app: AppRecord, language = 'en') =>
  translated(app, 'name', language) || trimmedText(app.app_id)

export const appDisplayDescription = (app: AppRecord, language = 'en') =>
  translated(app, 'description', language)

/** The same key for an app in the marketplace and for its installation on a bot. */
export const appKey = (app: AppRecord) => `${app.registry_id ?? ''}/${app.app_id ?? ''}`

export const appNeedsAttention = ({ status }: { status?: string }) =>
  status === 'partial' || status === 'failed'

// An installation records its progress and its failure in the same fields as a tool.
export const appInProgress = dependencyInProgress
export const appLastError = dependencyLastError

export const categoryDisplayName = (category: AppCategory | undefined, fallback: string, language = 'en') =>
  trimmedText(category?.names?.[localeKey(language)]) || trimmedText(category?.name) || fallback

export function appUpdateAvailable(app: AppInstallation): boolean {
  const available = trimmedText(app.available_revision)
  return available !== '' && available !== (app.revision ?? '')
}

export const appDependencyUpdates = (app: AppInstallation) =>
  (app.dependencies ?? []).filter(({ dependency }) => dependency && dependencyUpdateAvailable(dependency))

export const appHasUpdates = (app: AppInstallation) =>
  appUpdateAvailable(app) || appDependencyUpdates(app).length > 0

export const findApp = (
  apps: AppInstallation[] | undefined,
  { registryId, appId }: { registryId: string; appId: string },
) => apps?.find((app) => app.registry_id === registryId && app.app_id === appId)
