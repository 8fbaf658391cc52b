import { defineStore } from 'pinia'
import { ref } from 'vue'

/** Where the page is to lead after somebody opened a notification. Whoever shows the place clears the wish. */
export const useAttentionFocusStore = defineStore('attention-focus', () => ({
  /** The session whose notice the chat scrolls to. */
  noticeSessionId: ref<string | null>(null),
  /** The schedule whose run is revealed. */
  scheduleRun: ref<{ scheduleId: string; sessionId: string } | null>(null),
}))
