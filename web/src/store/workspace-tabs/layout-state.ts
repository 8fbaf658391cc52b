/** The layout that the window shows. Only the commit step and a restore replace it; everything else reads it. */
import { computed, ref, shallowRef } from 'vue'
import { useCompactShell } from '@/utils/environment'
import {
  createEmptyWorkbenchState,
  findSpatialFirstGroupId,
  resolveTargetGroup,
  type WorkbenchState,
  type WorkbenchTab,
} from '@/workbench'
import type { WorkbenchChat } from './chat-port'

export function activeTabOf(layout: WorkbenchState): WorkbenchTab | null {
  const id = resolveTargetGroup(layout).activeTabId
  return id === null ? null : (layout.tabs[id] ?? null)
}

export function createLayoutState(chat: Pick<WorkbenchChat, 'currentBotId'>) {
  /** The workbench's frame is on the page. */
  const ready = ref(false)
  /** The bot whose layout this is. */
  const loadedBotId = ref<string | null>(null)
  const workbench = shallowRef(createEmptyWorkbenchState())
  /** A tab, a sash or something from the sidebar is being dragged. */
  const panelDragging = ref(false)
  const isMobile = useCompactShell()

  const shown = computed(() => (ready.value ? workbench.value : null))
  const activeTab = computed(() => shown.value && activeTabOf(shown.value))

  /**
   * The bot that an operation may work for. There is none in the moment between the choice of another bot and the
   * restore of its layout, so that nothing is written into the former bot's.
   */
  function activeBotId(): string | null {
    const botId = chat.currentBotId?.trim()
    return ready.value && botId && botId === loadedBotId.value ? botId : null
  }

  return {
    ready,
    loadedBotId,
    workbench,
    panelDragging,
    isMobile,
    activeTab,
    activeId: computed(() => activeTab.value?.id ?? null),
    activeGroupId: computed(() => shown.value && resolveTargetGroup(shown.value).id),
    spatialFirstGroupId: computed(() => shown.value && findSpatialFirstGroupId(shown.value.root)),
    activePanelIsChat: computed(() => !activeTab.value || activeTab.value.target.kind === 'chat'),
    activeBotId,
  }
}

export type LayoutState = ReturnType<typeof createLayoutState>
