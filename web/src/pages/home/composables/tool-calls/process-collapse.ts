/** Which tool rows, reasoning blocks and groups the user has opened or closed, kept while transcripts are redrawn. */
import { ref, watch } from 'vue'
import type { UIMessage } from '@/store/chat/types'
import { createRecentEntries } from './recent-entries'

type Block = Pick<UIMessage, 'id' | 'type'>

export const MAX_OPEN_STATES = 2048
const openStates = createRecentEntries<boolean>(MAX_OPEN_STATES)

/** Names a block of a turn. Without a turn id there is no key, and nothing is remembered. */
export function processBlockKey(turnId: string, { type, id }: Block): string {
  const turn = turnId.trim()
  return turn && `${turn.length}:${turn}/${type}:${id}`
}

const keyOf = (kind: string, turnId: string, block: Block | undefined) => {
  const key = block && processBlockKey(turnId, block)
  return key ? `${kind}/${key}` : ''
}
export const toolCollapseKey = (turnId: string, block: Block) => keyOf('tool', turnId, block)
export const reasoningCollapseKey = (turnId: string, block: Block) => keyOf('reasoning', turnId, block)
export const groupCollapseKey = (turnId: string, items: readonly Block[]) => keyOf('group', turnId, items[0])

export const getCollapseOpen = (key: string) => (key ? openStates.get(key) : undefined)
export function setCollapseOpen(key: string, open: boolean) {
  if (key) openStates.set(key, open)
}

/** Whether the user has opened this tool call or thought. */
export const isStepOpened = (turnId: string, step: Block) =>
  getCollapseOpen(keyOf(step.type, turnId, step)) === true

/** Whether a part of a turn is open: as the user left it, else as `defaultOpen` says. */
export function useCollapse(key: () => string, defaultOpen: () => boolean = () => false) {
  const open = ref(false)
  watch(key, () => (open.value = getCollapseOpen(key()) ?? defaultOpen()), { immediate: true })
  function toggle() {
    open.value = !open.value
    setCollapseOpen(key(), open.value)
  }
  return { open, toggle }
}
