/** Saves the layout: after each change, but once at the end of a drag, and never from the compact shell. */
import { watch } from 'vue'
import type { WorkbenchState } from '@/workbench'
import { type NumberedTabKind, numberedTabId } from './counters'
import type { LayoutState } from './layout-state'
import type { BotRecords } from './records'

export function createPersistence(
  { ready, loadedBotId, workbench, panelDragging, isMobile }: LayoutState,
  records: BotRecords,
) {
  const phase = {
    /** A layout is being put together: commits neither write nor touch the chat's selection. */
    suppressPersist: false,
    /** The layout was begun in the compact shell; the stored one waits until the window is wide. */
    mobileColdStart: false,
  }
  let pendingDragPersist = false

  function persistWorkbench() {
    const botId = loadedBotId.value
    if (!ready.value || !botId || phase.suppressPersist || isMobile.value || phase.mobileColdStart) return
    pendingDragPersist = panelDragging.value
    if (!pendingDragPersist) records.patchBotRecord(botId, { workbench: workbench.value })
  }

  // Save synchronously: right after a cancelled drag, another bot's layout may be shown.
  watch(panelDragging, (dragging) => !dragging && pendingDragPersist && persistWorkbench(), { flush: 'sync' })

  /** Runs a change whose commits are not saved and leave the chat's selection alone. */
  function quietly(change: () => void) {
    phase.suppressPersist = true
    try {
      change()
    } finally {
      phase.suppressPersist = false
    }
  }

  /** The id of the bot's next tab of a kind, and the number in it. */
  function allocateTab(botId: string, kind: NumberedTabKind, layout: WorkbenchState = workbench.value) {
    const isStoredLayoutWaiting = isMobile.value || phase.mobileColdStart
    const number = records.allocateTabNumber(botId, kind, layout, isStoredLayoutWaiting)
    return { number, id: numberedTabId(kind, number) }
  }

  return { phase, persistWorkbench, quietly, allocateTab }
}

export type Persistence = ReturnType<typeof createPersistence>
