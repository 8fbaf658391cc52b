import { toast } from '@tavro/ui'
import { computed, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { readCredits, writeCredits } from '@/composables/api/billing/billing-figures'
import {
  billingSettingsChanged,
  creditInputToMicros,
  creditMicrosToInput,
  toBillingSettingsInput,
} from '@/composables/api/billing/billing-formatters'
import type { BillingSettings } from '@/composables/api/billing/billing-types'
import { useBillingSettings, useUpdateBillingSettings } from '@/composables/api/useBilling'
import { useAutosavedChoices } from '@/composables/use-autosave-queue'
import { currentTeamId, getCurrentTeamId } from '@/lib/api-client'
import { toastApiError } from '@/lib/api-error-toast'
import { PlatformApiError } from '@/lib/platform-api'
import { createGeneration } from '@/utils/generation'

function isCreditAmount(text: string): boolean {
  try {
    creditInputToMicros(text)
    return true
  } catch {
    // The field says what is expected.
    return false
  }
}

/** Edits the overage policy without ever saving over a change that another admin made meanwhile. */
export function useOveragePolicy(hasAccess: Readonly<Ref<boolean>>) {
  const { t } = useI18n()
  const { data: stored, error, isLoading, refetch } = useBillingSettings(hasAccess)
  const update = useUpdateBillingSettings()
  const generation = createGeneration()

  /** The policy that the draft started from. The next save expects its revision. */
  const snapshot = shallowRef<BillingSettings>()
  /** The limit as typed, in the form of the system's language. */
  const limit = ref('0')
  const limitCredits = computed(() => readCredits(limit.value))
  const isRejected = ref(false)
  const isSaving = ref(false)

  // The form stays usable while the policy is read again: a save over a newer policy is refused by its revision.
  const isReady = computed(() => !!stored.value && !error.value)
  const isSwitching = ref(false)
  /** The switch, by team: a choice for the former one must not reach the next. */
  const switches = useAutosavedChoices({
    stored: () => (stored.value ? { [getCurrentTeamId()]: stored.value.overage_enabled ?? false } : {}),
    async save(teamId, enabled) {
      if (teamId !== getCurrentTeamId()) return
      isSwitching.value = true
      // With the stored limit, not the typed one, which has its own Save button.
      const capCredits = creditMicrosToInput(snapshot.value?.overage_cap_credit_micros ?? '0')
      const isSaved = await persist(enabled, capCredits)
      isSwitching.value = false
      if (!isSaved) throw new Error('not switched')
    },
    // The failure has been told by then.
    onError() {},
  })
  const isOn = computed(() => switches[getCurrentTeamId()] ?? false)
  const isLimitValid = computed(() => isCreditAmount(limitCredits.value))
  const isDirty = computed(() => {
    const start = snapshot.value
    if (!start) return false
    return (
      !isLimitValid.value || billingSettingsChanged(start, start.overage_enabled ?? false, limitCredits.value)
    )
  })
  const isOutdated = computed(
    () => !!snapshot.value && !!stored.value && snapshot.value.revision !== stored.value.revision,
  )
  // A save of our own changes the stored revision a moment before the snapshot follows.
  const isConflicted = computed(() => isRejected.value || (isOutdated.value && !isSaving.value))
  const canReset = computed(() => isReady.value && !isSaving.value)
  const isEditable = computed(
    () => hasAccess.value && canReset.value && !!snapshot.value && !isConflicted.value,
  )
  const isSavable = computed(() => isEditable.value && isOn.value && isDirty.value && isLimitValid.value)

  function resetDrafts(source = isReady.value ? stored.value : undefined) {
    if (!source) return
    snapshot.value = source
    limit.value = writeCredits(source.overage_cap_credit_micros ?? '0')
    isRejected.value = false
  }

  /** Resolves to whether it was saved, and tells a failure. */
  async function persist(enabled: boolean, capCredits: string): Promise<boolean> {
    if (!isEditable.value || !snapshot.value) return false
    const isCurrent = generation.begin()
    const settings = toBillingSettingsInput(enabled, capCredits, snapshot.value.revision)
    isSaving.value = true
    try {
      const saved = await update.mutateAsync({ teamId: getCurrentTeamId(), settings })
      if (!isCurrent()) return true
      resetDrafts(saved)
      toast.success(t('billing.overage.saved'))
      return true
    } catch (failure) {
      if (!isCurrent()) return false
      if (failure instanceof PlatformApiError && failure.status === 409) isRejected.value = true
      else toastApiError(failure, t('common.saveFailed'))
      return false
    } finally {
      isSaving.value = false
    }
  }

  async function saveLimit() {
    if (isSavable.value) await persist(true, limitCredits.value)
  }

  // An untouched draft follows the server; an edited one stays, and shows the conflict.
  watch(
    [stored, isReady, isSaving],
    () => {
      if (!isSaving.value && !isDirty.value && !isRejected.value) resetDrafts()
    },
    { immediate: true },
  )
  watch(
    currentTeamId,
    () => {
      generation.advance()
      snapshot.value = undefined
      isRejected.value = false
      limit.value = '0'
    },
    { flush: 'sync' },
  )
  onScopeDispose(generation.advance)

  return {
    limit,
    isOn,
    isLoading,
    refetch,
    isKnown: computed(() => !!stored.value),
    hasLoadFailed: computed(() => !!error.value),
    isSaving,
    isLimitValid,
    isDirty,
    isConflicted,
    isSwitchable: computed(() => isEditable.value || isSwitching.value),
    isEditable,
    isSavable,
    canReset,
    resetDrafts,
    setEnabled(enabled: boolean) {
      switches[getCurrentTeamId()] = enabled
    },
    saveLimit,
  }
}
