/** Reads and updates the account that the control plane keeps for the user. */
import { isLocale, type Locale } from '@/constants/languages'
import { asRecord, firstText } from '@/utils/records'
import { jsonBody, platformJson, startReadLimit } from './platform-api'

export type PlatformUser = {
  id: string
  username: string
  email: string
  role: string
  display_name: string
  avatar_url: string
  timezone: string
  team_creation_allowed: boolean
}

/**
 * Takes the fields flat or nested under `user`, `user_profile` and `membership`. The top-level
 * value stands first in each list, so it wins over a nested one. Without a timezone the result has
 * 'UTC', and only an explicit `false` forbids creating teams: a missing field counts as allowed.
 */
export function normalizePlatformUser(payload: unknown): PlatformUser {
  const top = asRecord(payload)
  const user = asRecord(top.user)
  const profile = asRecord(top.user_profile)
  const membership = asRecord(top.membership)
  return {
    id: firstText(top.id, top.user_id, user.id, user.user_id),
    username: firstText(top.username, user.username),
    email: firstText(top.email, user.email),
    role: firstText(top.role, membership.role, user.role, user.platform_role),
    display_name: firstText(top.display_name, profile.display_name, user.display_name),
    avatar_url: firstText(top.avatar_url, profile.avatar_url, user.avatar_url),
    timezone: firstText(top.timezone, profile.timezone, user.timezone) || 'UTC',
    team_creation_allowed: top.team_creation_allowed !== false,
  }
}

/**
 * The limit is made anew for each read, since its time runs from the moment the signal is created;
 * a shared one would stay expired for later reads.
 */
export const fetchPlatformUser = async () =>
  normalizePlatformUser(await platformJson('/users/me', startReadLimit(), { unscoped: true }))

/**
 * The result comes from the answer alone; `body` is not merged into it. A failed request rejects.
 */
export async function updatePlatformUserProfile(
  body: Partial<Pick<PlatformUser, 'display_name' | 'avatar_url' | 'timezone'>>,
  signal?: AbortSignal,
): Promise<PlatformUser> {
  const init = { ...jsonBody('PATCH', body), signal }
  return normalizePlatformUser(await platformJson('/users/me', init, { unscoped: true }))
}

/**
 * The `Record` type demands a tag for each `Locale`, so a new language doesn't compile without
 * one. Other texts take the English tag: 'fr' gives 'en-US'.
 */
const SERVER_LOCALES: Record<Locale, string> = { en: 'en-US', zh: 'zh-CN', ja: 'ja-JP' }

/** The language tag that the server uses in its mails for an interface language. */
export const serverLocale = (uiLocale: string) => SERVER_LOCALES[isLocale(uiLocale) ? uiLocale : 'en']

/** Never fails: the interface has already changed its language. */
export async function updatePlatformUserLocale(uiLocale: string) {
  const init = jsonBody('PATCH', { locale: serverLocale(uiLocale) })
  await platformJson('/users/me', init, { unscoped: true }).catch(() => {})
}
