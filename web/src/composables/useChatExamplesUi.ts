/** The state that all places with usage examples share. */
import { toast } from '@tavro/ui'
import { computed, effectScope, ref, watch } from 'vue'
import { i18n } from '@/i18n'
import { currentTeamId } from '@/lib/api-client'
import { useUserStore } from '@/store/user'
import { useStoredValue } from '@/utils/stored-value'

let shared: ReturnType<typeof createChatExamplesUi> | undefined

/** One state for the whole page; it outlives the screen that asks first. */
export function useChatExamplesUi() {
  shared ??= effectScope(true).run(createChatExamplesUi)!
  // Ask for each screen: the user's record is forgotten when a sign-in expires.
  shared.readRecord()
  return shared
}

function createChatExamplesUi() {
  const userStore = useUserStore()
  const galleryOpen = ref(false)
  /** The user hid the suggestions of an empty chat on this device. */
  const welcomeDismissed = useStoredValue('chat-examples-welcome-dismissed', {
    read: (text) => text === 'true',
    write: String,
  })

  /** Reads the user's record in the current team, which says whether the sidebar's entry is hidden. */
  const readRecord = () => void (currentTeamId.value && userStore.fetchMe())
  watch(currentTeamId, readRecord)

  async function setSidebarEntryHidden(hidden: boolean): Promise<boolean> {
    try {
      await userStore.setChatExamplesSidebarEntryHidden(hidden)
      return true
    } catch {
      toast.error(i18n.global.t('chatExamples.sidebarEntrySaveFailed'))
      return false
    }
  }

  return {
    readRecord,
    galleryOpen,
    welcomeDismissed,
    sidebarEntryHidden: computed({
      get: () => userStore.chatExamplesSidebarEntryHidden,
      set: (hidden) => void setSidebarEntryHidden(hidden),
    }),
    setSidebarEntryHidden,
    openGallery() {
      galleryOpen.value = true
    },
  }
}
