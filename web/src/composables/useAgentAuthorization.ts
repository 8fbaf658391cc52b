/** Stages an agent's API key on the server while its bot doesn't exist yet. The page keeps only the id. */
import {
  type AgentAuthorization,
  deleteAgentAuthorizationsById,
  getAgentAuthorizationsById,
  postAgentAuthorizations,
} from '@tavro/sdk'
import { computed, onDeactivated, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { readAgentAuthorizationDraft, writeAgentAuthorizationDraft } from '@/lib/agent-authorization-draft'
import { currentTeamId, getCurrentTeamId, teamHeader } from '@/lib/api-client'
import { expiryByOwnClock } from '@/lib/expiry'
import { createGeneration } from '@/utils/generation'
import { safeSessionRemove } from '@/utils/safe-storage'
import { useApiErrorState } from './useApiErrorState'

/** The longest delay of a timer: with a longer one it fires at once. */
const MAX_TIMER_MS = 2 ** 31 - 1

const expiredText = () => renderI18nMessage('errors.agent_authorization.expired')

function discard(id: string, teamId: string) {
  // A failure does no harm: the server forgets the key when it expires.
  deleteAgentAuthorizationsById({ path: { id }, headers: teamHeader(teamId) }).catch(() => {})
}

export function useAgentAuthorization(getRuntime: () => string, storageKey: string) {
  const session = shallowRef<AgentAuthorization>()
  const loading = ref(false)
  const { error: errorDetails, message: error, setError } = useApiErrorState()
  const requests = createGeneration()
  let expiry: ReturnType<typeof setTimeout> | undefined
  let isHandedOver = false
  /** The team to which the staged keys belong. */
  let teamId = getCurrentTeamId()

  // An expired authorization is cancelled, so the one that is held is always in time.
  const ready = computed(() => session.value?.status === 'ready' && session.value.runtime === getRuntime())

  function cancel() {
    const id = session.value?.id ?? readAgentAuthorizationDraft(storageKey)?.id
    requests.advance()
    clearTimeout(expiry)
    session.value = undefined
    loading.value = false
    error.value = ''
    isHandedOver = false
    safeSessionRemove(storageKey)
    if (id) discard(id, teamId)
  }

  function expire() {
    cancel()
    error.value = expiredText
  }

  function accept(authorization: AgentAuthorization, response: Response) {
    session.value = authorization
    writeAgentAuthorizationDraft(storageKey, authorization)
    clearTimeout(expiry)
    const timeLeft = expiryByOwnClock(authorization, response) - Date.now()
    if (timeLeft > 0) expiry = setTimeout(expire, Math.min(timeLeft, MAX_TIMER_MS))
    else expire()
  }

  async function start(authKind: string, apiKey: string) {
    if (loading.value) return
    cancel()
    const isCurrent = requests.begin()
    const ownTeamId = teamId
    loading.value = true
    try {
      const body = { runtime: getRuntime(), auth_kind: authKind, secret: { api_key: apiKey } }
      const { data, response } = await postAgentAuthorizations({ body, throwOnError: true })
      if (isCurrent()) accept(data, response)
      else discard(data.id, ownTeamId)
    } catch (failure) {
      if (isCurrent()) setError(failure, () => renderI18nMessage('errors.agent_authorization.failed'))
    }
    if (isCurrent()) loading.value = false
  }

  async function restore() {
    const draft = readAgentAuthorizationDraft(storageKey)
    if (draft?.runtime !== getRuntime()) return
    const isCurrent = requests.begin()
    loading.value = true
    try {
      const { data, response } = await getAgentAuthorizationsById({
        path: { id: draft.id },
        throwOnError: true,
      })
      if (!isCurrent()) return
      if (data.status === 'claimed') safeSessionRemove(storageKey)
      else accept(data, response)
    } catch (failure) {
      if (!isCurrent()) return
      safeSessionRemove(storageKey)
      setError(failure, expiredText)
    }
    loading.value = false
  }

  /** The creation will claim the authorization, so leaving the form must not discard it. */
  function handoff() {
    isHandedOver = true
    clearTimeout(expiry)
    safeSessionRemove(storageKey)
  }

  function leave() {
    if (!isHandedOver) cancel()
  }

  watch(getRuntime, cancel)
  watch(currentTeamId, (next) => {
    cancel()
    teamId = next
  })
  onDeactivated(leave)
  onScopeDispose(leave)
  void restore()

  return { session, ready, loading, error, errorDetails, start, cancel, handoff }
}
