/** What the files pane does to a workspace, apart from uploads. Those that a dialog waits for answer whether it may close. */
import type { ContainerFileEntry } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { computed, ref } from 'vue'
import { isContainerFileNotFound, type WorkspaceFilesApi } from '@/composables/api/workspace-files-api'
import { i18n } from '@/i18n'
import { renderI18nMessage } from '@/i18n/catalogs'
import { UserFacingError } from '@/lib/api-error'
import { apiErrorBatchToastOptions, toastApiError } from '@/lib/api-error-toast'
import { downloadBlob } from '@/lib/download'
import { joinPath, parentPath, WORKSPACE_ROOT } from '@/utils/workspace-files'
import type { FileListing } from './useFileListing'
import type { FileSelection } from './useFileSelection'

export type FileOperations = ReturnType<typeof useFileOperations>

export interface FileOperationsDeps {
  api: WorkspaceFilesApi
  listing: Pick<FileListing, 'reloadAndBroadcast' | 'navigateTo'>
  selection: Pick<FileSelection, 'entries'>
  canWrite: () => boolean
  openFile: (path: string) => unknown
}

const text = (key: string, args?: Record<string, unknown>) => renderI18nMessage(`bots.files.${key}`, args)

export function useFileOperations({ api, listing, selection, canWrite, openFile }: FileOperationsDeps) {
  const isExtracting = ref(false)
  const isArchiving = ref(false)
  const isDeletingSelection = ref(false)

  async function change(
    name: 'newFile' | 'mkdir' | 'rename' | 'delete' | 'extract',
    work: () => Promise<unknown>,
  ) {
    if (!canWrite()) return false
    try {
      await work()
    } catch (error) {
      toastApiError(error, text(`${name}Failed`))
      return false
    }
    toast.success(text(`${name}Success`))
    listing.reloadAndBroadcast()
    return true
  }

  async function refuseTakenPath(path: string) {
    try {
      await api.stat(path)
    } catch (error) {
      if (isContainerFileNotFound(error)) return
      throw error
    }
    throw new UserFacingError(renderI18nMessage('errors.workspace_file.already_exists'))
  }

  const handleNewFile = (name: string) =>
    change('newFile', async () => {
      const path = joinPath(WORKSPACE_ROOT, name)
      // A write would empty a file of that name.
      await refuseTakenPath(path)
      await api.write(path, '')
      openFile(path)
    })

  const handleMkdir = (folder: string, name: string) =>
    change('mkdir', async () => {
      await api.mkdir(joinPath(folder, name))
      if (folder !== WORKSPACE_ROOT) await listing.navigateTo(folder)
    })

  const handleRename = (path: string, name: string) =>
    change('rename', async () => {
      await api.rename(path, joinPath(parentPath(path), name))
      selection.entries.delete(path)
    })

  const handleDelete = ({ path = '', isDir = false }: ContainerFileEntry) =>
    change('delete', async () => {
      await api.remove(path, isDir)
      selection.entries.delete(path)
    })

  async function handleExtract({ path }: ContainerFileEntry) {
    if (!path || isExtracting.value) return
    isExtracting.value = true
    await change('extract', () => api.extract(path))
    isExtracting.value = false
  }

  function handleDownload({ path = '', name, isDir }: ContainerFileEntry) {
    api.download(path, isDir ? `${name || 'folder'}.tar.gz` : name || 'file')
  }

  async function handleBatchDownload() {
    if (selection.entries.size === 0 || isArchiving.value) return
    isArchiving.value = true
    try {
      downloadBlob(await api.archive([...selection.entries.keys()]), 'workspace-selection.tar.gz')
    } catch (error) {
      toastApiError(error, text('downloadFailed'))
    } finally {
      isArchiving.value = false
    }
  }

  async function handleBatchDelete() {
    if (!canWrite() || isDeletingSelection.value) return false
    const chosen = [...selection.entries]
    const deletedFolders: string[] = []
    const errors: unknown[] = []
    isDeletingSelection.value = true
    for (const [path, { isDir = false }] of chosen) {
      if (deletedFolders.some((folder) => path.startsWith(`${folder}/`))) continue
      try {
        await api.remove(path, isDir)
        if (isDir) deletedFolders.push(path)
      } catch (error) {
        errors.push(error)
      }
    }
    isDeletingSelection.value = false
    selection.entries.clear()
    if (errors.length > 0) {
      const total = chosen.length
      const message = i18n.global.t(
        'bots.files.batchDeletePartialFailed',
        { failed: errors.length, total },
        total,
      )
      toast.error(message, apiErrorBatchToastOptions(errors))
    } else toast.success(text('deleteSuccess'))
    listing.reloadAndBroadcast()
    return true
  }

  return {
    isBusy: computed(() => isExtracting.value || isArchiving.value || isDeletingSelection.value),
    handleNewFile,
    handleMkdir,
    handleRename,
    handleDelete,
    handleExtract,
    handleDownload,
    handleBatchDownload,
    handleBatchDelete,
  }
}
