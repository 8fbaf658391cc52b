import { defineStore } from 'pinia'
import { ref } from 'vue'

/** The session that a clicked notification leads to. The component that shows it clears the request. */
export const useAttentionFocusStore = defineStore('attention-focus', () => ({
  /** The session whose notice the chat scrolls to. */
  noticeSessionId: ref<string | null>(null),
  /** The schedule whose run is revealed. */
  scheduleRun: ref<{ scheduleId: string; sessionId: string } | null>(null),
}))
