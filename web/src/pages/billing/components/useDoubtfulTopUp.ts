import { computed, type Ref, ref, watch } from 'vue'
import { clearDoubt, forgetKey, type OpenOrder, openOrders } from '@/components/payment/idempotency-keys'
import { choiceOf, type Payment } from '@/components/payment/usePayment'
import { getCurrentTeamId } from '@/lib/api-client'

/**
 * A top-up that may have been charged although its answer was lost. The server takes any other amount or method for a
 * further top-up, so until the payer asks for one, only the same order can be sent again.
 */
export function useDoubtfulTopUp(options: {
  payment: Payment
  open: Ref<boolean>
  amountMinor: Ref<number>
}) {
  const { payment, open, amountMinor } = options
  const isFurtherWanted = ref(false)

  const findDoubtful = () =>
    openOrders().find(
      ({ order, mayHaveCharged }) =>
        mayHaveCharged && order.flow === 'topup' && order.teamId === getCurrentTeamId(),
    )
  // The check begins before the dialog opens, so that the payer is asked only about what may really have been paid.
  watch(
    [open, getCurrentTeamId],
    async () => {
      const doubtful = findDoubtful()
      if (doubtful) await clearDoubt(doubtful.order)
    },
    { immediate: true },
  )

  const kept = computed<OpenOrder | undefined>((before) =>
    // An order that is on its way is not in doubt yet.
    !open.value || payment.submitting.value || payment.step.value ? before : findDoubtful(),
  )
  watch([open, () => kept.value?.key], () => (isFurtherWanted.value = false))

  const order = computed(() => kept.value?.order)
  const isRepeated = computed(() => {
    const wanted = { amountCents: amountMinor.value, ...choiceOf(payment.selection.value) }
    return Object.entries(wanted).every(([name, value]) => order.value?.[name] === value)
  })

  return {
    order,
    /** The key of the order in doubt, until that order is over. It can be repeated as long as it has taken no money. */
    key: computed<string | undefined>(
      (before) => kept.value?.key ?? openOrders().find(({ key }) => key === before)?.key,
    ),
    /** The payment is known, and still open at its provider. */
    isOpen: computed(() => !!kept.value?.intentId),
    exists: () => !!findDoubtful(),
    isFurtherWanted,
    allowsPaying: computed(() => !order.value || isFurtherWanted.value || isRepeated.value),
    /** Call it right before paying: a further top-up must not get the answer of the former one. */
    releaseIfFurther() {
      if (order.value && isFurtherWanted.value) forgetKey(order.value)
    },
  }
}
