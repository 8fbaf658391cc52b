/** Tabs of workspace files and of files that came with a chat. */
import type { ChatAsset } from '@/lib/workbench-actions'
import { isAtOrBelow } from '@/utils/paths'
import { isTextFile } from '@/utils/workspace-files'
import { workbenchFileBaseName } from '@/workbench/titles'
import {
  activateTab,
  findGroupOfTab,
  keepOpenTab,
  listGroups,
  moveTabToGroup,
  replaceTab,
  resolveTargetGroup,
  splitGroupWithTab,
  type WorkbenchTab,
} from '@/workbench'
import type { Commit } from './commit'
import type { LayoutState } from './layout-state'
import type { OpenTab } from './open-tabs'
import type { TabPermissions } from './permissions'
import type { UnsavedFiles } from './unsaved-files'

export function createFileTabs(
  { workbench, isMobile, activeBotId }: LayoutState,
  files: UnsavedFiles,
  { commitWorkbench }: Commit,
  { hasCurrentPermission }: TabPermissions,
  openTab: OpenTab,
) {
  /** The tab for a path; null when the path is empty or the user may not read files. */
  function tabFor(kind: 'file' | 'preview', path: string): WorkbenchTab | null {
    const filePath = path.trim()
    if (!filePath || !activeBotId() || !hasCurrentPermission('workspace_read')) return null
    return { id: `${kind}:${filePath}`, pinned: false, target: { kind, filePath } }
  }

  function openFile(path: string): boolean {
    const tab = tabFor('file', path)
    return tab !== null && openTab(tab, { preview: true })
  }

  function openFilePinned(path: string, groupId?: string | null) {
    const tab = tabFor('file', path)
    if (tab) openTab(tab, { groupId })
  }

  function openFileToSide(path: string, groupId?: string | null) {
    const tab = tabFor('file', path)
    if (!tab) return
    if (isMobile.value) return void openTab(tab, { groupId })
    const state = workbench.value
    const anchor = resolveTargetGroup(state, groupId).id
    const holder = findGroupOfTab(state.root, tab.id)
    if (!holder) return commitWorkbench(splitGroupWithTab(state, anchor, 'right', tab))
    const kept = keepOpenTab(state, tab.id)
    const isAlone = holder.tabIds.length === 1
    commitWorkbench(isAlone ? activateTab(kept, tab.id) : moveTabToGroup(kept, tab.id, anchor, 'right'))
  }

  /** Opens a preview. A layout has one place for previews, which the next one takes. */
  function openPreview(path: string, groupId?: string | null) {
    const tab = tabFor('preview', path)
    if (!tab) return
    const state = workbench.value
    if (state.tabs[tab.id]) return commitWorkbench(activateTab(state, tab.id))
    const slot = listGroups(state.root).find(
      ({ previewTabId }) => previewTabId !== null && state.tabs[previewTabId]?.target.kind === 'preview',
    )
    if (slot || isMobile.value) return void openTab(tab, { groupId: slot?.id ?? groupId, preview: true })
    commitWorkbench(
      splitGroupWithTab(state, resolveTargetGroup(state, groupId).id, 'right', tab, { preview: true }),
    )
  }

  /** Leads the tabs of a renamed file, or of all files in a renamed folder, to the new path. */
  function followRename(botId: string, from: string, to: string) {
    if (activeBotId() !== botId) return
    let state = workbench.value
    for (const { id, pinned, target } of Object.values(state.tabs)) {
      if (target.kind !== 'file' && target.kind !== 'preview') continue
      if (!isAtOrBelow(target.filePath, from)) continue
      const filePath = to + target.filePath.slice(from.length)
      // The copies of a tab keep the numbers at the end of their ids.
      const newId = id.replace(target.filePath, () => filePath)
      // Only a text file's viewer shows and saves unsaved edits. At the old path they can still be saved.
      const losesEdits = files.fileDirty.value[id] && !isTextFile(workbenchFileBaseName(filePath))
      if (state.tabs[newId] || losesEdits) continue
      files.moveEdits(id, newId)
      state = replaceTab(state, id, { id: newId, pinned, target: { ...target, filePath } })
    }
    commitWorkbench(state)
  }

  function openAsset({ key, name, botId, contentHash, src }: ChatAsset) {
    const assetKey = key.trim()
    if (!assetKey) return
    const target = { kind: 'asset', assetKey, name: name || 'file', botId, contentHash, src } as const
    openTab({ id: `asset:${assetKey}`, pinned: false, target }, { preview: true })
  }

  return { openFile, openFilePinned, openFileToSide, openPreview, followRename, openAsset }
}
