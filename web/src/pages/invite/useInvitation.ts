/*
 * Takes an invitation token from the address or the tab's session storage, resolves it to a team
 * when the page mounts, and lets the user accept it. The token stays in storage across the sign-in
 * and is removed once accepting has succeeded. Errors end in a shared message state, and flags
 * tell the page whether to offer signing in, retrying, accepting or opening the team.
 */
import { toast } from '@tavro/ui'
import { onMounted, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRoute, useRouter } from 'vue-router'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { apiErrorReason } from '@/lib/api-error'
import { readQueryValue } from '@/lib/page-address'
import { isPlatformApiErrorReason, PlatformApiError } from '@/lib/platform-api'
import {
  acceptInvitationToken,
  INVITE_TOKEN_STORAGE_KEY,
  isPlatformApiUnauthorizedError,
  resolveInvitationToken,
  TEAM_ROLE_MEMBER,
} from '@/lib/team-api'
import { isPlatformSessionValid } from '@/store/auth/auth-api'
import { useTeamStore } from '@/store/team'
import { asRecord, firstText, trimmedText } from '@/utils/records'
import { safeSessionGet, safeSessionRemove, safeSessionSet } from '@/utils/safe-storage'

/**
 * Takes either spelling of the id. A team without a name goes by its slug, then by its id.
 */
function workspaceSummary(value: unknown) {
  const team = asRecord(value)
  const id = firstText(team.team_id, team.workspaceId)
  return { id, name: firstText(team.name, team.slug, id) }
}

/**
 * With these reasons the page can offer the way into the team instead of a dead end.
 */
const USED_REASONS = ['INVITATION_ALREADY_ACCEPTED', 'MEMBER_ALREADY_EXISTS']

/** The invitation that the address names, or that this tab kept over the sign-in. */
export function useInvitation() {
  const { t } = useI18n()
  const route = useRoute()
  const router = useRouter()
  const teams = useTeamStore()
  const failure = useApiErrorState()
  const invitation = shallowRef({ team: workspaceSummary(undefined), email: '', expiresAt: '' })
  const loading = ref(true)
  const accepting = ref(false)
  const needsLogin = ref(false)
  const canRetry = ref(false)
  const canAccept = ref(false)
  /** The invitation has been used before: whoever opens its mail again wants to get into the team. */
  const isUsed = ref(false)

  const addressed = trimmedText(readQueryValue(route.query, 'token'))
  const token = addressed || trimmedText(safeSessionGet(INVITE_TOKEN_STORAGE_KEY))
  // Stored during setup, before mounting strips the query from the address. Otherwise the token
  // would be lost on the way through the sign-in.
  if (addressed) safeSessionSet(INVITE_TOKEN_STORAGE_KEY, addressed)

  function showFailure(error: unknown, fallback: () => string) {
    // Set anew on each failure, so an earlier "used" doesn't stick to a different error.
    isUsed.value = USED_REASONS.includes(apiErrorReason(error) ?? '')
    if (isPlatformApiErrorReason(error, 'TEAM_SEAT_LIMIT_REACHED')) {
      failure.setErrorMessage(error, () => t('inviteAccept.teamMemberLimitReached'))
    } else {
      failure.setError(error, fallback, { prefixFallback: true })
    }
  }

  async function resolve() {
    try {
      const answer = await resolveInvitationToken(token)
      invitation.value = {
        team: workspaceSummary(answer.team),
        email: firstText(answer.email),
        expiresAt: firstText(answer.expires_at, answer.expiresAt),
      }
      // Resolving works without a session, but accepting needs one. If this check throws,
      // `canAccept` stays false although the team is already known.
      needsLogin.value = !(await isPlatformSessionValid())
      canAccept.value = true
    } catch (error) {
      if (isPlatformApiUnauthorizedError(error)) needsLogin.value = true
      else showFailure(error, () => t('inviteAccept.resolveFailed'))
      // A refused invitation stays refused, so there is no retry.
      canRetry.value = !(error instanceof PlatformApiError) || error.status >= 500
    }
  }

  async function retry() {
    failure.message.value = ''
    canRetry.value = false
    loading.value = true
    // Handles its own errors, so `loading` is reset after a failure too.
    await resolve()
    loading.value = false
  }

  onMounted(async () => {
    // The token is a key to the team: it stays out of the history.
    if (addressed) await router.replace({ path: route.path })
    if (token) await resolve()
    else failure.message.value = () => t('inviteAccept.missingToken')
    loading.value = false
  })

  // The return address carries no token; the page finds it in the session storage.
  const goToLogin = () => router.replace({ name: 'login', query: { return_to: '/invite/accept' } })

  /** The user is a member by now, whatever goes wrong here. */
  async function enter({ id, name }: ReturnType<typeof workspaceSummary>) {
    try {
      if (id) await teams.confirmMembership({ team_id: id, name, role: TEAM_ROLE_MEMBER })
      else await teams.ensureLoaded(true)
      await teams.setCurrentTeamId(id)
    } catch (error) {
      console.warn('[invite] switching to the joined team failed', error)
    }
  }

  // A list that can't be loaded counts as empty, so this answers false and doesn't throw.
  const isMember = async () =>
    (await teams.ensureLoaded(true).catch(() => [])).some(
      ({ team_id }) => team_id === invitation.value.team.id,
    )

  async function accept() {
    // Must be asked before accepting. Only a change from non-member to member shows that the lost
    // answer was a success; someone who was in the team before gets the error.
    const wasMember = await isMember()
    try {
      return workspaceSummary((await acceptInvitationToken(token)).team)
    } catch (error) {
      // If only the answer was lost, the invitation is used up, and the server refuses every retry.
      if (wasMember || !(await isMember())) throw error
      return invitation.value.team
    }
  }

  // Without a matching membership the current team stays as it is, and the user still gets to the
  // home page.
  async function openTavro() {
    // An invitation that can't be read any more doesn't name its team.
    if (await isMember()) await teams.setCurrentTeamId(invitation.value.team.id)
    await router.replace({ name: 'home' })
  }

  async function acceptInvite() {
    if (!token || accepting.value) return
    // Set before the first wait, so a second click finds it and returns. After a success it stays
    // set while the page is being left.
    accepting.value = true
    failure.message.value = ''
    let joined
    try {
      joined = await accept()
    } catch (error) {
      if (isPlatformApiUnauthorizedError(error)) await goToLogin()
      else showFailure(error, () => t('inviteAccept.acceptFailed'))
      accepting.value = false
      return
    }
    // Not earlier: after a failure the token is still needed for another try or for the return
    // from the sign-in.
    safeSessionRemove(INVITE_TOKEN_STORAGE_KEY)
    // Falls back to the team resolved earlier when the answer has no id.
    await enter(joined.id ? joined : invitation.value.team)
    toast.success(t('inviteAccept.accepted'))
    await router.replace({ name: 'home' })
  }

  return {
    invitation,
    error: failure.error,
    loading,
    accepting,
    needsLogin,
    canRetry,
    canAccept,
    isUsed,
    retry,
    goToLogin,
    acceptInvite,
    openTavro,
  }
}
