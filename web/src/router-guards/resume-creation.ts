import type { NavigationHookAfter, Router } from 'vue-router'
import { hasInterruptedCreation } from '@/lib/created-bot-session'
import { isSettingsPath } from '@/utils/paths'

/**
 * Finishes a bot whose creation was cut off, wherever the application opens again: the desktop window doesn't come
 * back to the progress page after a reload, and the bot would stay without its settings.
 */
export const resumeInterruptedCreation =
  (router: Router): NavigationHookAfter =>
  async (to, _from, failure) => {
    const isSignedIn = to.name === 'home' || to.name === 'bot' || isSettingsPath(to.path)
    if (failure || !isSignedIn || !hasInterruptedCreation()) return
    const { useBotCreateProgressStore } = await import('@/store/bot-create-progress')
    const creation = useBotCreateProgressStore()
    // An expired sign-in leads back to the form, which would look as if nothing had been entered. A request that the
    // form has taken back itself is no longer interrupted.
    if (to.name === 'bot-new' && creation.status === 'idle' && hasInterruptedCreation())
      await router.replace({ name: 'bot-create-progress' })
    else await creation.restoreStored()
  }
