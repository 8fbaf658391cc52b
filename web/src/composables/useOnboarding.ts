/** The first-run wizard's position, and the way out of it. */
import { toast } from '@tavro/ui'
import { promiseTimeout } from '@vueuse/core'
import { computed } from 'vue'
import { useI18n } from 'vue-i18n'
import { type RouteLocationRaw, useRouter } from 'vue-router'
import { toastApiError } from '@/lib/api-error-toast'
import {
  clearOnboardingBotDraft,
  ONBOARDING_KEYS,
  type OnboardingBotResult,
  onboardingCompleting as completing,
  onboardingIntroTextVisible as introTextVisible,
  onboardingStep as currentStep,
  readOnboardingBotResult,
  resetOnboardingSession,
} from '@/lib/onboarding-session'
import { toReturnToParam } from '@/lib/return-address'
import type { useComposerPrefillStore } from '@/store/composer-prefill'
import { useUserStore } from '@/store/user'
import { safeLocalGet, safeLocalRemove, safeLocalSet } from '@/utils/safe-storage'

/**
 * The order is that of the wizard: goToStep accepts the range from 0 to the value of `complete`,
 * and nextStep and prevStep move by one within it.
 */
export const ONBOARDING_STEPS = { intro: 0, appearance: 1, bot: 2, progress: 3, complete: 4 } as const
const LAST_STEP = ONBOARDING_STEPS.complete

/**
 * Ignores a step outside 0 to 4, so nextStep on the last step (4 + 1 = 5) and prevStep on the
 * first (0 - 1 = -1) leave the position as it is.
 */
function goToStep(step: number) {
  if (step >= 0 && step <= LAST_STEP) currentStep.value = step
}

function destinationOf(result: OnboardingBotResult | null): RouteLocationRaw {
  if (!result) return '/'
  const { botId: botName, agent } = result
  if (agent?.signInFirst)
    return { name: 'bot-detail', params: { botName }, query: { tab: 'agents', openAgent: agent.botAgentId } }
  // Without an agent the query is undefined, and the bot opens with no agent named.
  return { name: 'bot', params: { botName }, query: agent && { agent: agent.agentId } }
}

export function useOnboarding() {
  const router = useRouter()
  const { t } = useI18n()
  const user = useUserStore()

  // Returns false so that complete can hand it on as its own result, and resets `completing`,
  // which would otherwise stay true after a failed attempt.
  function failed(textKey: string, error: unknown) {
    toastApiError(error, t(textKey), { prefixFallback: false })
    completing.value = false
    return false
  }

  /** Resolves to true once the wizard has been left. `minTransitionMs` is the time that the step's exit takes. */
  async function complete(minTransitionMs = 0, { preferCreatedBot = false } = {}): Promise<boolean> {
    completing.value = true
    try {
      // Both run side by side, so the longer one counts: a save of 100 ms with an exit of 300 ms
      // takes 300 ms. A failed save rejects at once, without waiting for the exit.
      await Promise.all([user.markOnboardingCompleted(), promiseTimeout(minTransitionMs)])
    } catch (error) {
      return failed('onboarding.complete.saveFailed', error)
    }

    const result = readOnboardingBotResult()
    // Has to be read before the navigation, which replaces the current route and its query.
    const returnTo = preferCreatedBot ? undefined : toReturnToParam(router.currentRoute.value.query.return_to)
    const forced = safeLocalGet(ONBOARDING_KEYS.forceOnboarding)
    clearOnboardingBotDraft()
    // While the flag is set, the guard leads back here.
    safeLocalRemove(ONBOARDING_KEYS.forceOnboarding)
    try {
      // The router resolves with a failure when a guard stops the navigation, and rejects only on
      // an error. Throwing the failure sends both through the same catch.
      const failure = await router.replace(returnTo ?? destinationOf(result))
      if (failure) throw failure
    } catch (error) {
      if (forced) safeLocalSet(ONBOARDING_KEYS.forceOnboarding, forced)
      return failed('onboarding.complete.navigationFailed', error)
    }

    if (!returnTo && result?.agent?.signInFirst) toast.info(t('bots.createBotSignInFirst'))
    // Runs only once the navigation has succeeded, so a failed one leaves the session state for
    // another attempt.
    resetOnboardingSession()
    completing.value = false
    return true
  }

  return {
    currentStep,
    completing,
    introTextVisible,
    isFirstStep: computed(() => currentStep.value === 0),
    isLastStep: computed(() => currentStep.value === LAST_STEP),
    goToStep,
    nextStep: () => goToStep(currentStep.value + 1),
    prevStep: () => goToStep(currentStep.value - 1),
    skipToEnd: () => goToStep(LAST_STEP),
    complete,
  }
}

interface FinishOptions {
  complete: () => Promise<boolean>
  prefill: Pick<ReturnType<typeof useComposerPrefillStore>, 'request' | 'clear'>
  botId?: string
  prompt?: string
}

export async function finishOnboardingWithPrompt({
  complete,
  prefill,
  botId,
  prompt,
}: FinishOptions): Promise<boolean> {
  const isQueued = botId && prompt
  // Not awaited: the prompt is queued before the wizard is left, and clear() takes it back if
  // leaving fails.
  if (isQueued) void prefill.request(botId, prompt)
  const hasLeft = await complete()
  // Otherwise the prompt would turn up in some later chat.
  if (isQueued && !hasLeft) prefill.clear()
  return hasLeft
}
