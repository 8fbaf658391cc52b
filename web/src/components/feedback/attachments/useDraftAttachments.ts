/*
 * Holds the files of an unsent message within a limit of count and size, with an object URL for
 * each picture. Adding reports what it refuses; removing, clearing and the end of the scope revoke
 * the URLs. The list is replaced on each change, since a shallowRef doesn't notice changes inside
 * the array.
 */
import { toast } from '@tavro/ui'
import { computed, onScopeDispose, shallowRef } from 'vue'
import { i18n } from '@/i18n'

export const MAX_ATTACHMENTS = 5
const MAX_ATTACHMENT_BYTES = 10 * 1024 ** 2

export interface DraftAttachment {
  id: string
  file: File
  /** For pictures only. */
  previewUrl?: string
}

/** The files of a message that is not sent yet. Those that are too large or too many are refused with a toast. */
export function useDraftAttachments() {
  const { t } = i18n.global
  const items = shallowRef<DraftAttachment[]>([])
  let lastId = 0

  function itemOf(file: File): DraftAttachment {
    lastId += 1
    const previewUrl = file.type.startsWith('image/') ? URL.createObjectURL(file) : undefined
    return { id: String(lastId), file, previewUrl }
  }

  function add(files: readonly File[]) {
    const tooLarge = files.filter(({ size }) => size > MAX_ATTACHMENT_BYTES)
    const fitting = files.filter((file) => !tooLarge.includes(file))
    // With 4 files held there is room for 1: of three that fit, the first is taken and one toast
    // covers the rest.
    const room = MAX_ATTACHMENTS - items.value.length
    if (tooLarge.length > 0) {
      const names = tooLarge.map(({ name }) => name).join(', ')
      toast.error(t('feedback.attachments.tooLarge', { names }, tooLarge.length))
    }
    if (fitting.length > room) toast.error(t('feedback.attachments.tooMany', { max: MAX_ATTACHMENTS }))
    items.value = [...items.value, ...fitting.slice(0, room).map(itemOf)]
  }

  function remove(id: string) {
    const previewUrl = items.value.find((item) => item.id === id)?.previewUrl
    if (previewUrl) URL.revokeObjectURL(previewUrl)
    items.value = items.value.filter((item) => item.id !== id)
  }

  function clear() {
    // remove() assigns a new array, so this loop still walks the old one and skips nothing.
    for (const { id } of items.value) remove(id)
  }
  onScopeDispose(clear)

  return { items, files: computed(() => items.value.map(({ file }) => file)), add, remove, clear }
}
