import { focusOnceDrawn, takeFocus } from '@tavro/ui'
import { onScopeDispose } from 'vue'
import type { RouteLocationNormalized, Router } from 'vue-router'
import { activeKeyboardDialog } from '@/lib/keyboard-gate'
import { pageAddressOf } from '@/lib/page-address'
import { focusIsInTextInput } from '@/lib/text-input-owner'

const isChat = ({ name }: RouteLocationNormalized) => name === 'home' || name === 'bot'

/** On a bot's page, each tab and each app counts as a page of its own. */
const pageOf = ({ name, path, query }: RouteLocationNormalized) =>
  name === 'bot-detail' ? JSON.stringify([path, query.tab, query.app]) : path

/**
 * Moves the focus to the heading of each new page, so that screen readers and the keyboard begin there. A chat focuses
 * its composer instead.
 */
export function usePageHeading(router: Router) {
  const stop = router.afterEach((to, from, failure) => {
    if (failure || pageOf(to) === pageOf(from) || isChat(to)) return
    // The user has renamed the bot, and is at the next field by now.
    if (pageAddressOf(router).isRename(to.path, from.path)) return
    const before = document.activeElement
    focusOnceDrawn(() => {
      if (activeKeyboardDialog()) return false
      // The page has focused a field of its own.
      if (document.activeElement !== before && focusIsInTextInput()) return true
      // A page below an overlay has a heading, too, but can't take the focus.
      return [...document.querySelectorAll('h1')].some((heading) =>
        // The scroll position stays as it is.
        takeFocus(heading, { preventScroll: true }),
      )
    })
  })
  onScopeDispose(stop)
}
