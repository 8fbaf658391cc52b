/** Signs a direct agent in to its vendor's account. The agent's own process does the work; the server only relays. */
import {
  type AgentDeviceLogin,
  postBotsByBotIdAgentsByIdLoginDeviceAuthorize,
  postBotsByBotIdAgentsByIdLoginDeviceCancel,
  postBotsByBotIdAgentsByIdLoginDeviceCode,
  postBotsByBotIdAgentsByIdLoginDevicePoll,
} from '@tavro/sdk'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { withErrorResponse } from '@/lib/api-error'
import { safeHttpUrl } from '@/lib/external-url'
import {
  DIRECT_BOT_AGENT_AUTH_MODES,
  isDeviceLoginAuthMode,
  isDirectBotAgentRuntime,
} from '@/utils/bot-agent-runtimes'
import { createGeneration } from '@/utils/generation'
import { trimmedText } from '@/utils/records'

const POLL_MS = 2000

export type DeviceLogin = Required<AgentDeviceLogin> & { status: string }
type AgentPath = { bot_id: string; id: string }

const deviceLoginAuthForRuntime = (runtime: string) =>
  isDirectBotAgentRuntime(runtime)
    ? DIRECT_BOT_AGENT_AUTH_MODES[runtime].find(isDeviceLoginAuthMode)
    : undefined

/** The address comes from a process in the workspace: only one that leads to the web is accepted. */
function readLogin(answer: AgentDeviceLogin): DeviceLogin | undefined {
  const login = {
    login_id: trimmedText(answer.login_id),
    user_code: trimmedText(answer.user_code),
    verification_url: safeHttpUrl(trimmedText(answer.verification_url)) ?? '',
    code_required: !!answer.code_required,
    status: 'pending',
  }
  return login.login_id && login.verification_url && (login.code_required || login.user_code)
    ? login
    : undefined
}

/** Cancels a sign-in on the server. A failure does no harm, since an abandoned sign-in expires by itself. */
async function withdraw(path: AgentPath, login_id: string) {
  await Promise.allSettled([postBotsByBotIdAgentsByIdLoginDeviceCancel({ path, body: { login_id } })])
}

export function useDirectAgentOAuth(
  getBotId: () => string,
  getBotAgentId: () => string,
  getRuntime: () => string,
  getFailureMessage: () => string,
) {
  const deviceLogin = shallowRef<DeviceLogin>()
  const authorizing = ref(false)
  const submitting = ref(false)
  const { error: errorDetails, message: error, setError } = useApiErrorState()
  const attempts = createGeneration()
  let pollTimer: ReturnType<typeof setTimeout> | undefined

  const pendingLogin = computed(() =>
    deviceLogin.value?.status === 'pending' ? deviceLogin.value : undefined,
  )

  function target(): AgentPath | undefined {
    const path = { bot_id: getBotId().trim(), id: getBotAgentId().trim() }
    return path.bot_id && path.id && deviceLoginAuthForRuntime(getRuntime()) ? path : undefined
  }

  function reset() {
    attempts.advance()
    clearTimeout(pollTimer)
    deviceLogin.value = undefined
    authorizing.value = false
    submitting.value = false
    error.value = ''
  }

  function fail(login: DeviceLogin, cause: unknown, status = 'error') {
    setError(cause, getFailureMessage)
    deviceLogin.value = { ...login, status }
  }

  function schedulePoll(path: AgentPath, login: DeviceLogin) {
    pollTimer = setTimeout(() => pollDevice(path, login), POLL_MS)
  }

  async function pollDevice(path: AgentPath, login: DeviceLogin) {
    const isCurrent = attempts.begin()
    try {
      const body = { login_id: login.login_id }
      const { data, response } = await postBotsByBotIdAgentsByIdLoginDevicePoll({
        path,
        body,
        throwOnError: true,
      })
      if (!isCurrent()) return
      if (data.status === 'pending') schedulePoll(path, login)
      else if (data.status === 'success') deviceLogin.value = { ...login, status: 'success' }
      else fail(login, withErrorResponse(data, response), data.status)
    } catch (cause) {
      if (isCurrent()) fail(login, cause)
    }
  }

  /** Resolves to whether a sign-in is now pending. False with no `error` means that it was cancelled meanwhile. */
  async function authorizeDevice(): Promise<boolean> {
    const path = target()
    if (!path || authorizing.value) return false
    reset()
    const isCurrent = attempts.begin()
    authorizing.value = true
    try {
      const { data, response } = await postBotsByBotIdAgentsByIdLoginDeviceAuthorize({
        path,
        throwOnError: true,
      })
      const login = readLogin(data)
      if (!isCurrent()) {
        if (login) void withdraw(path, login.login_id)
        return false
      }
      if (!login) throw withErrorResponse(new Error('the sign-in is incomplete'), response)
      deviceLogin.value = login
      if (!login.code_required) schedulePoll(path, login)
      return true
    } catch (cause) {
      if (isCurrent()) setError(cause, getFailureMessage)
      return false
    } finally {
      if (isCurrent()) authorizing.value = false
    }
  }

  /** A rejected code ends the sign-in. */
  async function submitCode(pasted: string) {
    const path = target()
    const login = pendingLogin.value
    const code = pasted.trim()
    if (!path || !login?.code_required || !code || submitting.value) return
    const isCurrent = attempts.begin()
    submitting.value = true
    try {
      await postBotsByBotIdAgentsByIdLoginDeviceCode({
        path,
        body: { login_id: login.login_id, code },
        throwOnError: true,
      })
      if (isCurrent()) deviceLogin.value = { ...login, status: 'success' }
    } catch (cause) {
      if (isCurrent()) fail(login, cause)
    } finally {
      if (isCurrent()) submitting.value = false
    }
  }

  function cancelDevice() {
    const path = target()
    const login = pendingLogin.value
    reset()
    if (path && login) void withdraw(path, login.login_id)
  }

  onScopeDispose(cancelDevice)

  return {
    status: computed(() => deviceLogin.value?.status),
    pendingLogin,
    authorizing,
    submitting,
    dependencyMissing: computed(() => errorDetails.value.code === 'agent_dependency_missing'),
    error,
    errorDetails,
    authorizeDevice,
    submitCode,
    cancelDevice,
    reset,
  }
}
