/** Names and identities of apps, for installed ones and for those of the marketplace alike. */
import { trimmedText } from './records'

interface AppTexts {
  name?: string
  description?: string
}

export interface AppRecord extends AppTexts {
  registry_id?: string
  app_id?: string
  translations?: Record<string, AppTexts | undefined>
}

/** "zh-CN" is translated under "zh". */
export const localeKey = (language: string) => language.toLowerCase().replace(/[-_].*/, '')

const translated = (app: AppRecord, field: keyof AppTexts, language: string) =>
  trimmedText(app.translations?.[localeKey(language)]?.[field]) || trimmedText(app[field])

export const appDisplayName = (app: AppRecord, language = 'en') =>
  translated(app, 'name', language) || trimmedText(app.app_id)

export const appDisplayDescription = (app: AppRecord, language = 'en') =>
  translated(app, 'description', language)

/** The same for an app in the marketplace and for its installation on a bot. */
export const appKey = (app: AppRecord) => `${app.registry_id ?? ''}/${app.app_id ?? ''}`

export const appNeedsAttention = ({ status }: { status?: string }) =>
  status === 'partial' || status === 'failed'
