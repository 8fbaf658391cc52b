import { toast } from '@tavro/ui'
import { useI18n } from 'vue-i18n'
import { useCancelScheduledSubscriptionChange } from '@/composables/api/useSubscriptionBilling'
import { toastApiError } from '@/lib/api-error-toast'

/** Takes back a plan change that waits for the end of the period, and announces the outcome. */
export function useUndoScheduledChange() {
  const { t } = useI18n()
  const { mutateAsync, isLoading: isUndoing } = useCancelScheduledSubscriptionChange()

  async function undo(subscriptionId: string) {
    if (isUndoing.value) return
    try {
      await mutateAsync({ subscriptionId })
      // A double click is told once.
      toast.success(t('billing.changePlan.cancelledScheduleToast'), { id: 'change-taken-back' })
    } catch (error) {
      toastApiError(error, t('billing.changePlan.cancelScheduleFailed'))
    }
  }
  return { undo, isUndoing }
}
