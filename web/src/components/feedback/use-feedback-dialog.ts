/** Whether the support dialog is open, and what it starts with. One per page: any screen can open it. */
import { ref, shallowRef } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'

export interface FeedbackPrefill {
  subject?: string
  body?: string
}

const open = ref(false)
const prefill = shallowRef<FeedbackPrefill | null>(null)

/** A menu item passes its own event to the function that it calls: that is no prefill. */
function openFeedback(next?: FeedbackPrefill | Event) {
  prefill.value = next && !(next instanceof Event) ? next : null
  open.value = true
}

onAuthSessionCleared(() => {
  open.value = false
  prefill.value = null
})

export const useFeedbackDialog = () => ({ open, prefill, openFeedback })
