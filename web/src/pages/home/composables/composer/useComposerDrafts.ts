import { computed, onScopeDispose, type Ref, watch } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { isRecord } from '@/utils/records'
import { safeLocalGet, safeLocalRemove, safeLocalSet } from '@/utils/safe-storage'

const STORAGE_KEY = 'chat-input-drafts'

/** Read anew each time: other panes and windows keep their texts in the same record. */
function readDrafts(): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(safeLocalGet(STORAGE_KEY) ?? '{}')
    return isRecord(stored) && !Array.isArray(stored) ? { ...stored } : {}
  } catch {
    return {}
  }
}

export function readInputDraft(key: string): string {
  const text = key && readDrafts()[key]
  return typeof text === 'string' ? text : ''
}

export function saveInputDraft(key: string, text: string) {
  if (!key || readInputDraft(key) === text) return
  const drafts = readDrafts()
  if (text) drafts[key] = text
  else delete drafts[key]
  if (Object.keys(drafts).length > 0) safeLocalSet(STORAGE_KEY, JSON.stringify(drafts))
  else safeLocalRemove(STORAGE_KEY)
}

/** Keeps what is typed for each bot and tab, also over a restart. */
export function useComposerDrafts(options: {
  botId: () => string
  tabId: () => string
  inputText: Ref<string>
}) {
  const { inputText } = options
  const inputDraftKey = computed(() => {
    const [botId, tabId] = [options.botId().trim(), options.tabId().trim()]
    return botId && tabId ? `${botId}:${tabId}` : ''
  })
  // At once, so that no text is ever saved under the key of another composer.
  watch(inputDraftKey, (key) => (inputText.value = readInputDraft(key)), { immediate: true, flush: 'sync' })
  watch(inputText, (text) => saveInputDraft(inputDraftKey.value, text), { flush: 'sync' })
  onScopeDispose(onAuthSessionCleared(() => (inputText.value = '')))
  return { inputDraftKey }
}
