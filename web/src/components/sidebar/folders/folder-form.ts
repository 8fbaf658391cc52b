import { computed, reactive } from 'vue'
import { extractFilename } from '@/utils/paths'
import { parentPath, WORKSPACE_ROOT } from '@/utils/workspace-files'

export interface FolderTarget {
  target_id?: string
  name?: string
  kind?: string
  online?: boolean
}

const emptyFields = () => ({ name: '', targetId: 'native', remotePath: '', browsePath: WORKSPACE_ROOT })

const isDirectorySegment = (name: string) => !['', '.', '..'].includes(name) && !/[/\\]/.test(name)

/**
 * What is entered for a new folder. In the bot's own workspace its name is also its directory; on a connected
 * computer the directory is given apart.
 */
export function createFolderForm(targets: () => readonly FolderTarget[]) {
  const fields = reactive(emptyFields())
  const name = computed(() => fields.name.trim())
  const target = computed(() => targets().find(({ target_id }) => target_id === fields.targetId))
  const isRemote = computed(() => target.value?.kind === 'remote')
  const isOnline = computed(() => target.value?.online !== false)

  /** Empty while the entries name no directory. */
  const path = computed(() => {
    if (isRemote.value) return fields.remotePath.trim()
    return isDirectorySegment(name.value) ? `${fields.browsePath.replace(/\/$/, '')}/${name.value}` : ''
  })

  return {
    fields,
    name,
    target,
    isRemote,
    isOnline,
    path,
    canSubmit: computed(() => name.value !== '' && path.value !== '' && (isOnline.value || !isRemote.value)),
    reset() {
      Object.assign(fields, emptyFields())
    },
    chooseTarget(targetId: string) {
      fields.targetId = targetId
      fields.remotePath = ''
    },
    chooseDirectory(directory: string) {
      if (isRemote.value) {
        fields.remotePath = directory
        return
      }
      const isRoot = directory === WORKSPACE_ROOT
      fields.browsePath = isRoot ? WORKSPACE_ROOT : parentPath(directory)
      fields.name = isRoot ? '' : extractFilename(directory)
    },
  }
}
