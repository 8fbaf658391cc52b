import { toast } from '@tavro/ui'
import { onWatcherCleanup, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useFileDropZone } from '@/composables/useFileDropZone'
import { registerChatFileDropTarget } from '@/lib/chat-file-drop-target'
import { readDroppedFiles } from '@/utils/dropped-files'
import type { ChatPane } from '../useChatPane'
import type { Composer } from './useComposer'

interface ComposerFileDropDeps {
  pane: ChatPane
  composer: Composer
  /** The pane's outermost element. */
  root: () => HTMLElement | null
}

/** Attaches files that are dropped on the pane, or anywhere in the window's frame while the pane has the focus. */
export function useComposerFileDrop({ pane, composer, root }: ComposerFileDropDeps) {
  const { t } = useI18n()
  const disabled = () => !pane.botId || pane.readOnly || pane.streaming || pane.loadingMessages

  async function onDrop(transfer: DataTransfer) {
    const { files, skippedFolders } = await readDroppedFiles(transfer)
    composer.attachments.addFiles(files)
    if (skippedFolders > 0) toast.warning(t('chat.dropFolderUnsupported'))
  }

  watch(
    () => pane.isActive,
    (isInFront) => {
      if (isInFront) onWatcherCleanup(registerChatFileDropTarget({ disabled, onDrop, hostEl: root }))
    },
    { immediate: true },
  )

  return useFileDropZone({ disabled, onDrop })
}
