import type { ProviderTestResult } from '@tavro/sdk'
import { ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useCatalogLookup } from '@/composables/useCatalogLookup'
import { parseTavroError } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { createGeneration } from '@/utils/generation'
import { trimmedText } from '@/utils/records'

interface Outcome {
  status?: string
  latency?: number
  failure?: string
  /** The vendor's own error text. */
  upstream?: string
  /** The error, which holds the ids to quote to support. */
  cause?: unknown
}

/** Tests a provider's connection or a model, and holds the result. */
export function useProviderTest(
  request: () => Promise<{ data: ProviderTestResult; response: Response }>,
  fallbackKey: string,
) {
  const { t } = useI18n()
  const lookUp = useCatalogLookup()
  const tests = createGeneration()
  const isRunning = ref(false)
  const outcome = shallowRef<Outcome>()

  function testFailureText({ status, code, reachable }: ProviderTestResult) {
    if (status === 'model_not_supported') return t('models.testModelNotSupported')
    const fallback = t(reachable === false ? 'provider.unreachable' : fallbackKey)
    return code ? lookUp(`errors.${code}`, fallback) : fallback
  }

  async function ask(): Promise<Outcome | undefined> {
    try {
      const { data, response } = await request()
      const answered = { status: data.status, latency: data.latency_ms }
      if (data.status === 'ok') return answered
      return {
        ...answered,
        failure: testFailureText(data),
        upstream: trimmedText(data.args?.upstream),
        cause: { error: data, response },
      }
    } catch (cause) {
      const failure = resolveApiErrorMessage(cause, t(fallbackKey))
      return failure
        ? { status: 'error', failure, upstream: trimmedText(parseTavroError(cause)?.args.upstream), cause }
        : undefined
    }
  }

  function clear() {
    tests.advance()
    isRunning.value = false
    outcome.value = undefined
  }

  async function runTest() {
    clear()
    const isCurrent = tests.begin()
    isRunning.value = true
    const answer = await ask()
    if (!isCurrent()) return
    outcome.value = answer
    isRunning.value = false
  }

  return { isRunning, outcome, runTest, clear }
}
