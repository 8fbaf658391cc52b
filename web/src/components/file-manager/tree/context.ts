/** The file tree owns no data and changes nothing: its host provides both. */
import type { ContainerFileEntry } from '@tavro/sdk'
import { inject, type InjectionKey, type Ref } from 'vue'
import type { FileTreePlace } from '@/store/workspace-tabs'

type EntryAction = (entry: ContainerFileEntry) => unknown

export interface FileTreeContext {
  rootPath: string
  /** Never rejects: it returns undefined when the listing failed, and the host reports why. */
  listDirectory: (path: string) => Promise<ContainerFileEntry[] | undefined>
  /** The tree goes on from here, and notes its place when it is removed. */
  place: FileTreePlace
  /** Each change lists the root and every open folder again. */
  refreshKey: Readonly<Ref<number>>
  revealPath: Readonly<Ref<string | null>>
  /** The file that the workbench's active tab shows. */
  activePath: Readonly<Ref<string | null>>
  selectionMode: Readonly<Ref<boolean>>
  canWrite: Readonly<Ref<boolean>>
  isSelected: (path: string) => boolean
  toggleSelect: (entry: ContainerFileEntry, selected: boolean) => void
  openFile: EntryAction
  /** Opens it and leads the keyboard into its text. */
  enterFile: EntryAction
  openFilePinned: EntryAction
  openFileToSide: EntryAction
  requestNewFolder: EntryAction
  requestUpload: EntryAction
  requestDownload: EntryAction
  requestExtract: EntryAction
  requestRename: EntryAction
  requestDelete: EntryAction
}

export const FileTreeKey: InjectionKey<FileTreeContext> = Symbol('file-tree')

export function useFileTreeContext(component: string): FileTreeContext {
  const context = inject(FileTreeKey, undefined)
  if (!context) throw new Error(`${component} must be used within a FileTree provider`)
  return context
}
