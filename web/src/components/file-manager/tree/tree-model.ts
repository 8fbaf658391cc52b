/** The open folders of the file tree as one flat list, of which only the rows on screen are drawn. */
import type { ContainerFileEntry } from '@tavro/sdk'
import { computed, type Ref, ref, type ShallowRef, shallowReactive, shallowRef } from 'vue'
import { createGeneration } from '@/utils/generation'
import { extractFilename, isAtOrBelow } from '@/utils/paths'
import { directoryEntriesFingerprint, parentPath, sortDirsFirst } from '@/utils/workspace-files'
import type { FileTreeContext } from './context'
import { type TreeDisclosure, useTreeDisclosure } from './tree-row'

export interface TreeFolder extends TreeDisclosure {
  children: ShallowRef<ContainerFileEntry[]>
  hasFailed: Ref<boolean>
  /** Shows what the server has just done to a child: without a new path it was deleted. */
  changeChild: (child: string, to?: string) => void
}

export type TreeRow = { path: string; depth: number; entry: ContainerFileEntry }

/** The row beside one that has gone: the next in its folder, else the one above. */
export function neighbourOf(
  gone: string | undefined,
  former: TreeRow[],
  rows: TreeRow[],
): string | undefined {
  const place = former.findIndex(({ path }) => path === gone)
  if (place < 0) return undefined
  const kept = new Set(rows.map(({ path }) => path))
  const isKept = ({ path }: TreeRow) => kept.has(path)
  const next = former.slice(place).find(isKept)
  const above = former.slice(0, place).findLast(isKept)
  return (next?.depth === former[place]!.depth ? next : (above ?? next))?.path
}

export function createTreeModel({
  rootPath,
  listDirectory,
  place: { openFolders },
}: Pick<FileTreeContext, 'rootPath' | 'listDirectory' | 'place'>) {
  /** The folders that have been opened. One that is closed again keeps its listing, and what is open inside. */
  const folders = shallowReactive(new Map<string, TreeFolder>())

  function createFolder(path: string): TreeFolder {
    const children = shallowRef<ContainerFileEntry[]>([])
    const hasFailed = ref(false)
    const listings = createGeneration()
    let fingerprint = ''
    let newest: Promise<boolean>

    async function list(): Promise<boolean> {
      const isCurrent = listings.supersede()
      const listed = await listDirectory(path)
      // While there is no listing yet, even an outdated answer is used.
      if (!isCurrent() && disclosure.loaded.value) return newest
      // A list is read every few seconds, so the former one stays through a short failure.
      if (!listed && children.value.length > 0) return true
      hasFailed.value = listed === undefined
      show(listed ?? [])
      return true
    }

    function show(listed: ContainerFileEntry[]) {
      const entries = sortDirsFirst(listed)
      const next = directoryEntriesFingerprint(entries)
      if (next === fingerprint) return
      fingerprint = next
      children.value = entries
      forgetRemovedFolders(path, entries)
      // A refresh then lists them, too.
      for (const { path: child = '', isDir } of entries)
        if (isDir && openFolders.delete(child)) folderAt(child).expanded.value = true
    }

    function changeChild(child: string, to?: string) {
      // A listing that has begun before would bring the former state back.
      listings.advance()
      newest = Promise.resolve(true)
      const entries = children.value.flatMap((entry) => {
        if (entry.path !== child) return entry
        return to && parentPath(to) === path ? { ...entry, path: to, name: extractFilename(to) } : []
      })
      show(entries)
    }

    const disclosure = useTreeDisclosure(() => (newest = list()))
    const folder = { ...disclosure, children, hasFailed, changeChild }
    folders.set(path, folder)
    return folder
  }

  function forgetRemovedFolders(parent: string, entries: ContainerFileEntry[]) {
    const kept = entries.filter(({ isDir }) => isDir).map(({ path = '' }) => path)
    for (const path of folders.keys()) {
      const isGone = path.startsWith(`${parent}/`) && !kept.some((folder) => isAtOrBelow(path, folder))
      if (isGone) folders.delete(path)
    }
  }

  const root = createFolder(rootPath)
  const folderAt = (path: string) => folders.get(path) ?? createFolder(path)

  const rows = computed(() => {
    const list: TreeRow[] = []
    function add({ children }: TreeFolder, depth: number) {
      for (const entry of children.value) {
        const path = entry.path ?? ''
        list.push({ path, depth, entry })
        const folder = entry.isDir ? folders.get(path) : undefined
        if (folder?.expanded.value) add(folder, depth + 1)
      }
    }
    add(root, 0)
    return list
  })

  /** Lists the open folders again, from the top down, so that one that was just renamed or deleted isn't asked for. */
  async function refresh(folder = root) {
    await folder.reload()
    const open = folder.children.value.flatMap(({ path = '', isDir }) => {
      const child = isDir ? folders.get(path) : undefined
      return child?.expanded.value ? [child] : []
    })
    await Promise.all(open.map((child) => refresh(child)))
  }

  /** Opens the folders on the way to a path, and the path itself when it is one. */
  async function openDownTo(target: string, isWanted: () => boolean) {
    if (target === rootPath) return
    let folder = root
    for (;;) {
      const findNext = () => folder.children.value.find(({ path }) => path && isAtOrBelow(target, path))
      // The file may have been made after the folder was listed.
      if (!findNext()) await folder.reload()
      const next = findNext()
      if (!next?.path || !next.isDir || !isWanted()) return
      folder = folderAt(next.path)
      await folder.expand()
      if (next.path === target) return
    }
  }

  return {
    root,
    rows,
    refresh: () => refresh(),
    openDownTo,
    noteOpenFolders() {
      for (const [path, { expanded }] of folders) if (expanded.value) openFolders.add(path)
    },
    /** Shows the new name, and has the open folders of a renamed one opened again under their new paths. */
    followRename(from: string, to: string) {
      for (const [path, { expanded }] of folders)
        if (expanded.value && isAtOrBelow(path, from)) openFolders.add(to + path.slice(from.length))
      folders.get(parentPath(from))?.changeChild(from, to)
      void folders.get(to)?.reload()
    },
    followDelete: (path: string) => folders.get(parentPath(path))?.changeChild(path),
    openedFolder: (path: string) => folders.get(path),
    toggle(path: string) {
      if (path) folderAt(path).toggle()
    },
  }
}
