/*
 * Leads a file dialog, a paste and a drop to the same addFiles callback. The lock is asked before
 * the dialog opens and before pasted files are taken, and is handed to the drop zone as its
 * disabled state.
 */
import { toast } from '@tavro/ui'
import type { Ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { useFileDropZone } from '@/composables/useFileDropZone'
import { readDroppedFiles } from '@/utils/dropped-files'

/** The three ways to attach a file: choosing, pasting and dropping. */
export function useAttachmentInput(
  fileInput: Readonly<Ref<HTMLInputElement | null>>,
  addFiles: (files: File[]) => void,
  isLocked: () => boolean,
) {
  const { t } = useI18n()

  function pickFiles() {
    if (!isLocked()) fileInput.value?.click()
  }

  function onFilesPicked() {
    const input = fileInput.value
    if (!input) return
    addFiles([...(input.files ?? [])])
    // Otherwise choosing the same file again would be no change.
    input.value = ''
  }

  function onPaste(event: ClipboardEvent) {
    const files = [...(event.clipboardData?.files ?? [])]
    // A paste without files is left to the browser, so text still lands in the field.
    if (files.length === 0) return
    event.preventDefault()
    if (!isLocked()) addFiles(files)
  }

  async function onDrop(transfer: DataTransfer) {
    const { files, skippedFolders } = await readDroppedFiles(transfer)
    // Skipped folders are reported, but the files dropped beside them are still added.
    if (skippedFolders > 0) toast.error(t('feedback.attachments.folderUnsupported'))
    addFiles(files)
  }

  const zone = useFileDropZone({ disabled: isLocked, onDrop })
  return {
    pickFiles,
    onFilesPicked,
    onPaste,
    dropActive: zone.active,
    dropBounds: zone.bounds,
    dropHandlers: zone.handlers,
  }
}
