import { type MaybeComputedElementRef, unrefElement } from '@vueuse/core'
import { nextTick } from 'vue'

/** Once the page is drawn anew: gives the focus to `heir` if the control that had it is gone. */
export async function focusIfLost(heir: MaybeComputedElementRef) {
  await nextTick()
  if (document.activeElement === document.body) unrefElement(heir)?.focus()
}
