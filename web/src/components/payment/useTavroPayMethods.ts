/** Which saved methods and channels can make one payment, and which of them is chosen. */
import { computed, type MaybeRefOrGetter, ref, shallowReactive, toValue, watch } from 'vue'
import type { PaymentInstrument, PaymentProviderOption } from '@/composables/api/billing/payment-types'
import {
  filterSubscriptionProviders,
  pickDefaultSubscriptionProvider,
} from '@/composables/api/useWalletTopup'
import { trimmedText } from '@/utils/records'
import type { PayMode, PaySelection } from './pay-sheet-types'
import { isAmountRangeUnavailableReason, isUsablePaymentInstrument } from './payment-instruments'

/**
 * The prefix keeps the two kinds apart in one key space: an instrument and a provider that both
 * had the id "7" would give "instrument:7" and "provider:7".
 */
const ofInstrument = (instrument: PaymentInstrument): PaySelection => ({
  kind: 'instrument',
  key: `instrument:${instrument.payment_instrument_id}`,
  instrument,
})
const ofProvider = (provider: PaymentProviderOption): PaySelection => ({
  kind: 'provider',
  key: `provider:${provider.provider_code}`,
  provider,
})

/** Sandbox channels count only where there is no other. */
export function productionPool(providers: PaymentProviderOption[]) {
  // A missing is_prod counts as production. Of two providers with false and undefined only the
  // second stays; if both are false, both are returned.
  const production = providers.filter(({ is_prod }) => is_prod !== false)
  return production.length > 0 ? production : providers
}

export function useTavroPayMethods(options: {
  mode: MaybeRefOrGetter<PayMode>
  instruments: MaybeRefOrGetter<PaymentInstrument[] | undefined>
  providers: MaybeRefOrGetter<PaymentProviderOption[] | undefined>
  /** Goes before the preferred mandate. */
  preferredInstrumentId?: MaybeRefOrGetter<string | undefined>
  preferredMandateId?: MaybeRefOrGetter<string | undefined>
}) {
  const instruments = computed(() => toValue(options.instruments) ?? [])
  const providers = computed(() => toValue(options.providers) ?? [])
  const chosenKey = ref('')
  // Provider codes that have been available at least once since the last resetSelection. It is
  // reactive because eligibleChannels reads it.
  const seenAvailable = shallowReactive(new Set<string | undefined>())

  const usableInstruments = computed(() =>
    instruments.value.filter((method) => isUsablePaymentInstrument(method, providers.value)),
  )
  // A method without an id is left out when it is unusable, so it appears in neither list.
  const disabledInstruments = computed(() =>
    instruments.value.filter(
      (method) => method.payment_instrument_id && !usableInstruments.value.includes(method),
    ),
  )
  // A mode other than "recurring" or "one-time" offers no channels, which leaves saved methods as
  // the only possible selection.
  const channelProviders = computed(() => {
    const mode = toValue(options.mode)
    if (mode === 'recurring') return filterSubscriptionProviders(providers.value)
    return mode === 'one-time' ? providers.value.filter(({ provider_code }) => provider_code) : []
  })

  watch(
    providers,
    (list) => {
      // Codes are added and not removed when a later list marks them unavailable. The synchronous
      // flush records a list before another can replace it.
      for (const option of list) if (option.available !== false) seenAvailable.add(option.provider_code)
    },
    { immediate: true, flush: 'sync' },
  )

  /** A channel keeps its place while a typed amount is out of its range. */
  const eligibleChannels = computed(() =>
    channelProviders.value.filter(
      (option) =>
        option.available !== false ||
        (seenAvailable.has(option.provider_code) &&
          isAmountRangeUnavailableReason(option.unavailable_reason)),
    ),
  )

  // Tries the preferred instrument, then the preferred mandate, then the team's default. If there
  // are usable methods but none of these matches, the result is null and not a channel, so the
  // payer has to choose; channels are a default only when no saved method is usable.
  function defaultSelection(): PaySelection | null {
    const saved = usableInstruments.value
    if (saved.length > 0) {
      const instrumentId = toValue(options.preferredInstrumentId)
      const mandateId = trimmedText(toValue(options.preferredMandateId))
      // The check on the wanted id stops an absent preference from matching a method whose own id
      // is absent as well.
      const preferred =
        saved.find((method) => instrumentId && method.payment_instrument_id === instrumentId) ??
        saved.find((method) => mandateId && method.mandate_id === mandateId) ??
        saved.find((method) => method.is_team_default === true)
      return preferred ? ofInstrument(preferred) : null
    }
    const pool = productionPool(eligibleChannels.value)
    // For a one-time payment the marked top-up default is sought among all eligible channels,
    // sandbox ones included, before the first of the pool is taken.
    const channel =
      toValue(options.mode) === 'one-time'
        ? (eligibleChannels.value.find((option) => option.is_default_topup === true) ?? pool[0])
        : pickDefaultSubscriptionProvider(pool)
    return channel ? ofProvider(channel) : null
  }

  /** A choice that has dropped out of the lists is remembered, and holds again when it is back. */
  const selection = computed(
    () =>
      [...usableInstruments.value.map(ofInstrument), ...eligibleChannels.value.map(ofProvider)].find(
        ({ key }) => key === chosenKey.value,
      ) ?? defaultSelection(),
  )

  return {
    usableInstruments,
    disabledInstruments,
    channelProviders,
    selection,
    selectInstrument(id: string | undefined) {
      const method = usableInstruments.value.find((each) => each.payment_instrument_id === id)
      if (method) chosenKey.value = ofInstrument(method).key
    },
    selectProvider(code: string | undefined) {
      const option = channelProviders.value.find((each) => each.provider_code === code)
      // Stricter than eligibleChannels: a channel that is out of range keeps an earlier choice but
      // can't be newly chosen.
      if (option && option.available !== false) chosenKey.value = ofProvider(option).key
    },
    /** Holds the selection, which may only be preferred so far. */
    keepSelection() {
      // Turns a default into a choice, so that a later change of the preferred ids doesn't move
      // it. With no selection the key is empty and the default applies again.
      chosenKey.value = selection.value?.key ?? ''
    },
    // Clearing seenAvailable also drops channels that are out of range now, since only their
    // earlier availability kept them listed.
    resetSelection() {
      chosenKey.value = ''
      seenAvailable.clear()
    },
  }
}
