/** The navigation beside the workbench. Its column looks the same in every window of the device. */
import { ref, watch } from 'vue'
import { oneOf } from '@/utils/one-of'
import { useStoredValue } from '@/utils/stored-value'
import type { LayoutState } from './layout-state'
import type { TabPermissions } from './permissions'

export type SidebarView = 'sessions' | 'files' | 'schedule' | 'zindra'

/** Where the user was in a bot's files when their tree was last drawn. */
export interface FileTreePlace {
  openFolders: Set<string>
  /** The path of the row that the keys moved to. */
  cursor?: string
}

const isSidebarView = oneOf<SidebarView>(['sessions', 'files', 'schedule', 'zindra'])
const DEFAULT_WIDTH_PX = 256

export function createSidebar(
  { isMobile }: Pick<LayoutState, 'isMobile'>,
  { granted, hasCurrentPermission }: Pick<TabPermissions, 'granted' | 'hasCurrentPermission'>,
) {
  const sidebarView = useStoredValue<SidebarView>('workspace-sidebar-view', {
    read: (text) => (isSidebarView(text) ? text : 'sessions'),
    write: String,
  })
  const sidebarWidth = useStoredValue('workspace-sidebar-width', {
    read: (text) => Number(text) || DEFAULT_WIDTH_PX,
    write: String,
  })
  /** Whether the column is shown. */
  const workbenchOpen = useStoredValue('workspace-workbench-open', {
    read: (text) => text !== 'false',
    write: String,
  })
  /** The sheet that takes the column's place in the compact shell. */
  const mobileNavOpen = ref(false)
  /** The folder that the files view shows next. */
  const pendingFilesPath = ref<string | null>(null)

  const fileTreePlaces = new Map<string, FileTreePlace>()

  watch(isMobile, (isCompact) => {
    if (!isCompact) mobileNavOpen.value = false
  })

  function selectSidebarView(view: SidebarView) {
    // Until the bot has loaded its permissions are unknown, and the files wait for them.
    if (view === 'files' && granted.value && !hasCurrentPermission('workspace_read')) return
    sidebarView.value = view
    workbenchOpen.value = true
  }

  function openFilesAt(path?: string | null) {
    if (!hasCurrentPermission('workspace_read')) return
    selectSidebarView('files')
    mobileNavOpen.value = isMobile.value
    pendingFilesPath.value = path?.trim() || null
  }

  function consumePendingFilesPath(): string | null {
    const path = pendingFilesPath.value
    pendingFilesPath.value = null
    return path
  }

  function fileTreePlaceOf(botId: string): FileTreePlace {
    const place = fileTreePlaces.get(botId) ?? { openFolders: new Set() }
    fileTreePlaces.set(botId, place)
    return place
  }

  return {
    sidebarView,
    sidebarWidth,
    workbenchOpen,
    mobileNavOpen,
    pendingFilesPath,
    selectSidebarView,
    openFilesAt,
    consumePendingFilesPath,
    fileTreePlaceOf,
    toggleWorkbench() {
      workbenchOpen.value = !workbenchOpen.value
    },
    openMobileNav() {
      mobileNavOpen.value = true
    },
    closeMobileNav() {
      mobileNavOpen.value = false
    },
  }
}
