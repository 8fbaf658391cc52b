import {
  deleteProvidersByIdOauthToken,
  getProvidersByIdOauthAuthorize,
  getProvidersByIdOauthStatus,
  postProvidersByIdOauthPoll,
  type ProviderOAuthStatus,
} from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useProviderModelCatalog } from '@/composables/api/useProviderModelCatalog'
import { isApiErrorAnswered } from '@/lib/api-error'
import { toastApiError } from '@/lib/api-error-toast'
import { expiryByOwnClock } from '@/lib/expiry'
import { createGeneration, type IsCurrent } from '@/utils/generation'

/** The answer with the code's end by this computer's clock. */
function statusOf({ data, response }: { data: ProviderOAuthStatus; response: Response }) {
  const end = expiryByOwnClock(data.device ?? {}, response)
  return end ? { ...data, device: { ...data.device, expires_at: new Date(end).toISOString() } } : data
}

/** One provider's sign-in by device code. Each step outdates the answers to all earlier ones. */
export function useDeviceSignIn(
  providerId: () => string | undefined,
  ensureProviderId: () => Promise<string>,
) {
  const { t } = useI18n()
  const { syncProviderModelCatalog } = useProviderModelCatalog()
  const status = shallowRef<ProviderOAuthStatus>()
  const busy = ref<'loading' | 'authorizing' | 'revoking'>()
  const steps = createGeneration()
  let pollTimer: ReturnType<typeof setTimeout> | undefined
  const request = (id = providerId() ?? '') => ({ path: { id }, throwOnError: true as const })

  function stop() {
    steps.advance()
    clearTimeout(pollTimer)
  }
  onScopeDispose(stop)

  async function step(
    kind: typeof busy.value,
    failureKey: string,
    work: (isCurrent: IsCurrent) => Promise<ProviderOAuthStatus | undefined>,
  ) {
    stop()
    const isCurrent = steps.begin()
    busy.value = kind
    try {
      const next = await work(isCurrent)
      if (!isCurrent()) return
      status.value = next
      if (next?.mode === 'device' && next.device?.pending && !next.has_token) {
        pollTimer = setTimeout(poll, Math.max(next.device.interval_seconds ?? 5, 1) * 1000)
      }
    } catch (error) {
      if (isCurrent()) toastApiError(error, t(failureKey))
    } finally {
      if (isCurrent()) busy.value = undefined
    }
  }

  const readStatus = async () => statusOf(await getProvidersByIdOauthStatus(request()))

  async function load() {
    status.value = undefined
    await step('loading', 'provider.oauth.statusLoadFailed', readStatus)
  }

  async function poll() {
    await step(undefined, 'provider.oauth.authorizeFailed', async (isCurrent) => {
      const data = await postProvidersByIdOauthPoll(request()).then(statusOf, async (failure: unknown) => {
        const found = await readStatus().catch(() => undefined)
        // A lost answer is no refusal: the code may still be entered, also while there is no network.
        if (!isApiErrorAnswered(failure)) return found ?? status.value
        if (found?.has_token) return found
        throw failure
      })
      if (isCurrent() && data?.has_token) {
        toast.success(t('provider.oauth.authorizeSuccess'))
        syncProviderModelCatalog(providerId()!).catch((error) =>
          toastApiError(error, t('models.refreshFailed')),
        )
      }
      return data
    })
  }

  const authorize = () =>
    step('authorizing', 'provider.oauth.authorizeFailed', async () => {
      const { mode, device } = statusOf(
        await getProvidersByIdOauthAuthorize(request(await ensureProviderId())),
      )
      if (mode !== 'device' || !device) throw new Error('the server offers no device code')
      return { configured: true, mode, device }
    })

  function cancel() {
    stop()
    status.value = { ...status.value, device: undefined }
  }

  const revoke = () =>
    step('revoking', 'provider.oauth.revokeFailed', async (isCurrent) => {
      await deleteProvidersByIdOauthToken(request())
      toast.success(t('provider.oauth.revokeSuccess'))
      if (isCurrent()) await load()
      return undefined
    })

  watch(
    providerId,
    async (id) => {
      // A draft that is stored for its sign-in gets its status from that sign-in.
      if (id && busy.value !== 'authorizing') await load()
    },
    { immediate: true },
  )

  return { status, busy, authorize, cancel, revoke }
}
