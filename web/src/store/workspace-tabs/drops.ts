/** Drags as the store sees them: of its own tabs, and of sessions and files from the sidebar. */
import {
  activateTab,
  type DropZone,
  findGroup,
  insertTab,
  keepOpenTab,
  moveTabToGroup,
  reorderTabInGroup,
  splitGroupWithTab,
  type WorkbenchTab,
} from '@/workbench'
import { type DragLayout, startWorkbenchExternalPointerDrag, type WorkbenchDragItem } from '@/workbench/drag'
import { chatTabForSession, type DeletedSessions } from './chat-sessions'
import type { ChatTabs } from './chat-tabs'
import type { Commit } from './commit'
import type { ComposerFocus } from './composer-focus'
import type { LayoutState } from './layout-state'
import type { TabPermissions } from './permissions'

export interface DropsDeps {
  layout: LayoutState
  permissions: TabPermissions
  deleted: DeletedSessions
  focus: ComposerFocus
  commit: Commit
  chatTabs: ChatTabs
}

interface DropPlace {
  groupId: string
  zone: DropZone
  insertIndex?: number
}

export function createDrops({ layout, permissions, deleted, focus, commit, chatTabs }: DropsDeps) {
  const { ready, workbench, isMobile, panelDragging } = layout

  const dragLayout = (): DragLayout => ({
    isMobile: () => isMobile.value,
    getGroupTabIds: (groupId) => findGroup(workbench.value.root, groupId)?.tabIds ?? [],
    isTabPinned: (tabId) => workbench.value.tabs[tabId]?.pinned ?? false,
  })

  function placeDroppedTab(tab: WorkbenchTab, { groupId, zone, insertIndex }: DropPlace) {
    if (zone !== 'center')
      return commit.commitWorkbench(splitGroupWithTab(workbench.value, groupId, zone, tab))
    const inserted = insertTab(workbench.value, tab, { groupId })
    commit.commitWorkbench(
      insertIndex === undefined ? inserted : reorderTabInGroup(inserted, groupId, tab.id, insertIndex),
    )
  }

  function dropSession(
    botId: string,
    sessionId: string,
    fallbackTitle: string | undefined,
    place: DropPlace,
  ) {
    if (!sessionId || deleted.isDeletedSessionForCurrentBot(sessionId)) return
    void focus.focusChatInputAfterEntry()
    const existing = chatTabForSession(workbench.value, sessionId)
    if (existing) {
      const options = { fallbackTitle, keepOpen: true, moveTo: place }
      chatTabs.focusExistingSessionTab(existing, sessionId, options)
    } else {
      placeDroppedTab(chatTabs.newChatTab(botId, { sessionId, fallbackTitle }), place)
    }
  }

  function dropFile(filePath: string, place: DropPlace) {
    if (!filePath || !permissions.hasCurrentPermission('workspace_read')) return
    const id = `file:${filePath}`
    if (!workbench.value.tabs[id]) {
      return placeDroppedTab({ id, pinned: false, target: { kind: 'file', filePath } }, place)
    }
    const kept = keepOpenTab(workbench.value, id)
    commit.commitWorkbench(
      activateTab(moveTabToGroup(kept, id, place.groupId, place.zone, place.insertIndex), id),
    )
  }

  function dropExternalItem(item: WorkbenchDragItem, groupId: string, zone: DropZone, insertIndex?: number) {
    const botId = layout.activeBotId()
    if (!botId) return
    const place = { groupId, zone: isMobile.value ? 'center' : zone, insertIndex }
    if (item.kind === 'file') dropFile(item.filePath.trim(), place)
    else dropSession(botId, item.sessionId.trim(), item.title?.trim() || undefined, place)
  }

  /** Starts a drag at the pointerdown of a sidebar row. A press that does not move stays a click. */
  function startExternalDrag(event: PointerEvent, item: WorkbenchDragItem, title: string) {
    if (isMobile.value || !ready.value) return
    startWorkbenchExternalPointerDrag({
      ...dragLayout(),
      event,
      getTitle: () => title,
      onDragStateChange(isDragging) {
        panelDragging.value = isDragging
      },
      onCommitDrop: (groupId, zone, insertIndex) => dropExternalItem(item, groupId, zone, insertIndex),
    })
  }

  return { dragLayout, startExternalDrag, dropExternalItem }
}
