import { type McpServer, postBotsByBotIdMcpByIdProbe } from '@tavro/sdk'
import { onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import type { McpPath } from './useMcpEditor'

export type McpProbe = ReturnType<typeof useMcpProbe>

/** What is known of a server's connection: first what was stored, then the result of the latest test. */
export function useMcpProbe(path: McpPath, server: McpServer | undefined, onProbed: () => void) {
  const { t } = useI18n()
  const status = ref(server?.status || 'unknown')
  const tools = shallowRef(server?.tools_cache ?? [])
  const failure = useApiErrorState()
  const outcome = ref<'ok' | 'error'>()
  const authRequired = ref(false)
  const isProbing = ref(false)
  let running: AbortController | undefined
  let isDisposed = false

  onScopeDispose(() => {
    isDisposed = true
    running?.abort()
  })

  async function handleProbe() {
    if (!path.id || isDisposed) return
    running?.abort()
    running = new AbortController()
    const { signal } = running
    isProbing.value = true
    authRequired.value = false
    try {
      const { data, response } = await postBotsByBotIdMcpByIdProbe({ path, signal, throwOnError: true })
      if (signal.aborted) return
      status.value = data.status ?? status.value
      tools.value = data.tools ?? []
      authRequired.value = !!data.auth_required
      if (data.error)
        failure.setErrorMessage({ body: data, response }, () =>
          resolveApiErrorMessage({ code: data.code }, data.error ?? ''),
        )
      else failure.message.value = ''
    } catch (error) {
      if (signal.aborted) return
      status.value = 'error'
      failure.setError(error, () => t('mcp.probeFailedNetwork'))
    }
    outcome.value = status.value === 'connected' ? 'ok' : 'error'
    isProbing.value = false
    onProbed()
  }

  return reactive({ status, tools, failure: failure.error, outcome, authRequired, isProbing, handleProbe })
}
