/** Tells the server the browser's time zone after a sign-in: schedules and mails follow it. */
import { getUsersMe, putUsersMe } from '@tavro/sdk'
import type { Router } from 'vue-router'
import { renderI18nMessage } from '@/i18n/catalogs'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { safeSessionGet, safeSessionRemove } from '@/utils/safe-storage'
import { toastApiError } from '@/lib/api-error-toast'
import { confirmPerson } from './person'
import { updatePlatformUserProfile } from '@/lib/platform-user'
import { firstText } from '@/utils/records'

/** "1" from a sign-in, or its start at a provider, until its result has been dealt with. */
export const OAUTH_SIGNIN_PENDING_KEY = 'tavro:oauth-signin-pending'
const REQUEST_TIMEOUT_MS = 3000

function browserTimezone(): string | undefined {
  try {
    return Intl.DateTimeFormat().resolvedOptions().timeZone
  } catch {
    return undefined
  }
}

/** Reports the time zone. Never fails: a sign-in goes on without it. */
export async function syncBrowserTimezone({ includeTeamAccount }: { includeTeamAccount: boolean }) {
  const timezone = browserTimezone()
  if (!timezone) return
  const results = await Promise.allSettled([
    includeTeamAccount && syncTeamAccount(timezone),
    syncPlatformProfile(timezone),
  ])
  const failed = results.find((result) => result.status === 'rejected')
  if (!failed) return
  toastApiError(failed.reason, renderI18nMessage('settings.profileUpdateFailed'))
}

const limit = () => ({ signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) })

async function syncTeamAccount(timezone: string) {
  const { data } = await getUsersMe({ throwOnError: true, ...limit() })
  if ((firstText(data.timezone) || 'UTC') === timezone) return
  await putUsersMe({ body: { timezone }, throwOnError: true, ...limit() })
}

async function syncPlatformProfile(timezone: string) {
  const { userInfo, patchUserInfo } = useUserStore()
  if (userInfo.timezone === timezone) return
  const { displayName: display_name, avatarUrl: avatar_url } = userInfo
  const saved = await updatePlatformUserProfile({ display_name, avatar_url, timezone }, limit().signal)
  patchUserInfo({ timezone: saved.timezone || timezone })
}

/** For a sign-in after which the page has started anew: through a provider in the shell, or as another person. */
export async function reportAfterSignIn(router: Router) {
  if (safeSessionGet(OAUTH_SIGNIN_PENDING_KEY) !== '1') return
  try {
    await router.isReady()
    // The sign-in page itself deals with a sign-in that failed or is still open.
    if (router.currentRoute.value.name === 'login') return
    await confirmPerson()
  } catch {
    return
  }
  safeSessionRemove(OAUTH_SIGNIN_PENDING_KEY)
  await syncBrowserTimezone({ includeTeamAccount: Boolean(useTeamStore().currentTeamId) })
}
