import { focusHeading, focusOnceDrawn } from '@tavro/ui'
import { onScopeDispose } from 'vue'
import type { RouteLocationNormalized, Router } from 'vue-router'
import { activeKeyboardDialog } from '@/lib/keyboard-gate'
import { focusIsInTextInput } from '@/lib/text-input-owner'

const isChat = ({ name }: RouteLocationNormalized) => name === 'home' || name === 'bot'

/** A bot's page is many: one for each tab, and for each app in it. */
const pageOf = ({ name, path, query }: RouteLocationNormalized) =>
  name === 'bot-detail' ? JSON.stringify([path, query.tab, query.app]) : path

/** A new page is read out from its heading, and the keyboard goes on from there. A chat has its composer instead. */
export function usePageHeading(router: Router) {
  const stop = router.afterEach((to, from, failure) => {
    if (failure || pageOf(to) === pageOf(from) || isChat(to)) return
    const before = document.activeElement
    // Where nobody has pressed a key yet, the heading draws no ring. A page that was scrolled stays so.
    const focusVisible = navigator.userActivation.hasBeenActive ? undefined : false
    focusOnceDrawn(() => {
      if (activeKeyboardDialog()) return false
      // The page begins with a field.
      if (document.activeElement !== before && focusIsInTextInput()) return true
      // What lies below is still in the document, but out of reach.
      return [...document.querySelectorAll('h1')].some((heading) =>
        focusHeading(heading, { preventScroll: true, focusVisible }),
      )
    })
  })
  onScopeDispose(stop)
}
