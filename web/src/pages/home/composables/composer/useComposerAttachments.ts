/** The files that go with the next message. */
import { useEventListener } from '@vueuse/core'
import { computed, onScopeDispose, proxyRefs, ref, shallowReactive, watch } from 'vue'
import type { MediaGalleryItem } from '@/components/media-gallery-lightbox/gallery-item'
import type { OutgoingAttachment } from '@/store/chat/types'
import { fileExtension } from '@/utils/paths'
import { hasStoringEnded } from '@/utils/safe-storage'
import { attachmentToFile, fileToAttachment, isMediaFile, isTextLike, isVideoFile } from './attachment-files'
import { heldByComposer } from './held-by-composer'

const PASTE_LINE_THRESHOLD = 50
const PASTE_CHAR_THRESHOLD = 2000
const PASTED_FILE_NAME = 'pasted-text.txt'

export interface PendingAttachmentPreview {
  /** The file's place in `pendingFiles`. */
  i: number
  file: File
  key: string
  isMedia: boolean
  isVideo: boolean
  isPasted: boolean
  pastedText: string
  size: number
  /** Empty unless it is a picture or a video. */
  url: string
  ext: string
  lines?: number
  loading: boolean
}

interface FileDetails {
  key: string
  url: string
  lines?: number
  isCounting: boolean
}

const countLines = (text: string) => text.split('\n').length

export type ComposerAttachments = ReturnType<typeof useComposerAttachments>

const pastedTexts = new WeakMap<File, string>()
/** What the files have in them. They are read when they are chosen: nobody can type while a message waits for that. */
const readings = new WeakMap<File, Promise<OutgoingAttachment>>()
/** The files behind the attachments of sent messages, so that one that comes back is as it was. */
const sentFiles = new WeakMap<OutgoingAttachment, File>()
const filesOf = heldByComposer<readonly File[]>([])

function read(file: File) {
  const reading = readings.get(file) ?? fileToAttachment(file)
  readings.set(file, reading)
  // It may be readable again when it is sent.
  reading.catch(() => readings.delete(file))
  return reading
}

export function useComposerAttachments(scope = '') {
  const pendingFiles = filesOf(scope)
  const details = shallowReactive(new Map<File, FileDetails>())
  let lastKey = 0

  function describe(file: File) {
    lastKey += 1
    const found = shallowReactive<FileDetails>({
      key: `f${lastKey}`,
      url: isMediaFile(file) ? URL.createObjectURL(file) : '',
      isCounting: isTextLike(file),
    })
    details.set(file, found)
    void read(file)
    if (!found.isCounting) return
    file
      .text()
      .then((text) => (found.lines = countLines(text)))
      // The card then shows no count. If the file can't be read, the send reports it.
      .catch(() => {})
      .finally(() => (found.isCounting = false))
  }

  function keepDetailsOf(files: readonly File[]) {
    for (const [file, { url }] of details) {
      if (files.includes(file)) continue
      if (url) URL.revokeObjectURL(url)
      details.delete(file)
    }
    for (const file of files) if (!details.has(file)) describe(file)
  }
  watch(pendingFiles, keepDetailsOf, { flush: 'sync', immediate: true })
  // They are in memory only, so the browser asks before it leaves the page, except after a sign-out.
  useEventListener('beforeunload', (event) => {
    if (pendingFiles.value.length > 0 && !hasStoringEnded()) event.preventDefault()
  })
  onScopeDispose(() => keepDetailsOf([]))

  const pendingPreviews = computed(() =>
    pendingFiles.value.map((file, i): PendingAttachmentPreview => {
      const { key = '', url = '', lines, isCounting = false } = details.get(file) ?? {}
      const isPasted = pastedTexts.has(file)
      return {
        i,
        file,
        key,
        isMedia: isMediaFile(file),
        isVideo: isVideoFile(file),
        isPasted,
        pastedText: pastedTexts.get(file) ?? '',
        size: file.size,
        url,
        ext: fileExtension(file.name),
        lines,
        loading: isCounting && !isPasted,
      }
    }),
  )

  const composerPreviewItems = computed(() =>
    pendingPreviews.value
      .filter(({ url }) => url)
      .map(({ url, isVideo, file }): MediaGalleryItem => ({
        src: url,
        type: isVideo ? 'video' : 'image',
        name: file.name,
      })),
  )
  const composerPreviewIndex = ref<number | null>(null)
  const pastedViewerText = ref<string | null>(null)

  function addFiles(files: Iterable<File>) {
    pendingFiles.value = [...new Set([...pendingFiles.value, ...files])]
  }

  function handlePaste(event: ClipboardEvent) {
    const { clipboardData } = event
    if (!clipboardData) return
    const files = [...clipboardData.items].flatMap((item) => (item.kind === 'file' && item.getAsFile()) || [])
    if (files.length === 0) {
      const text = clipboardData.getData('text/plain')
      if (text.length < PASTE_CHAR_THRESHOLD && countLines(text) < PASTE_LINE_THRESHOLD) return
      const pasted = new File([text], PASTED_FILE_NAME, { type: 'text/plain' })
      pastedTexts.set(pasted, text)
      files.push(pasted)
    }
    event.preventDefault()
    addFiles(files)
  }

  return proxyRefs({
    pendingFiles,
    pendingPreviews,
    composerPreviewItems,
    composerPreviewIndex,
    pastedViewerText,
    addFiles,
    handlePaste,
    openComposerPreview(url: string) {
      const index = composerPreviewItems.value.findIndex(({ src }) => src === url)
      if (index >= 0) composerPreviewIndex.value = index
    },
    removeAttachment(index: number) {
      pendingFiles.value = pendingFiles.value.filter((_, i) => i !== index)
    },
    handleFileInputChange({ target }: Event) {
      const input = target as HTMLInputElement
      addFiles(input.files ?? [])
      // Otherwise choosing the same file again would be no change.
      input.value = ''
    },

    /** Reads the files for a message; fails when one of them can't be read. */
    readForSend: (): Promise<OutgoingAttachment[]> =>
      Promise.all(
        pendingFiles.value.map(async (file) => {
          const attachment = await read(file)
          sentFiles.set(attachment, file)
          return attachment
        }),
      ),
    /** Puts the files of a message that came back in front of newer ones. */
    restoreAttachments(attachments: readonly OutgoingAttachment[]) {
      const files = attachments.flatMap((sent) => sentFiles.get(sent) ?? attachmentToFile(sent) ?? [])
      pendingFiles.value = [...new Set([...files, ...pendingFiles.value])]
    },
    clear() {
      pendingFiles.value = []
    },
  })
}
