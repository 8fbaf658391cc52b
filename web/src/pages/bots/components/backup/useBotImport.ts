import { useQueryCache } from '@pinia/colada'
import { type BackupImportPreview, getBotsQueryKey, postBotsBackupImportPreview } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { computed, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { currentTeamId } from '@/lib/api-client'
import { shouldPreserveIdempotencyKeyOnError } from '@/lib/api-error'
import { toastApiError } from '@/lib/api-error-toast'
import { refreshQueries } from '@/lib/refresh-queries'
import { uploadWithProgress } from '@/lib/upload-with-progress'
import { useChatStore } from '@/store/chat-list'
import { createGeneration } from '@/utils/generation'
import { randomUUID } from '@/utils/random-uuid'
import { asRecord, asText } from '@/utils/records'
import { EXPORT_SECTIONS, isChosen, mergeAll, type SectionChoices, sectionItems } from './backup-sections'

const hasContent = (count: number) => count > 0

/** Previews an archive on the server, holds the user's choices, and imports the archive with them. */
export function useBotImport(targetBotId: string | undefined, onImported: (botId: string) => void) {
  const { t } = useI18n()
  const cache = useQueryCache()

  const file = shallowRef<File>()
  const preview = shallowRef<BackupImportPreview>()
  const previewFailure = useApiErrorState()
  const passphrase = ref('')
  const wasPassphraseRefused = ref(false)
  const importMode = ref<'create' | 'overwrite'>('create')
  const overwriteProfile = ref(false)
  const sectionStates = ref<SectionChoices>({})
  const step = ref<'previewing' | 'importing'>()
  const uploadPercent = ref(0)
  const previews = createGeneration()
  /** The last import, if its outcome is unknown. A retry with the same choices reuses its key: no second bot. */
  let unsettled: { choices: string; key: string } | undefined

  const isOverwrite = computed(() => importMode.value === 'overwrite')
  const isBlocked = computed(
    () =>
      !!previewFailure.message.value ||
      !!preview.value?.requires_passphrase ||
      !!preview.value?.conflicts?.length,
  )
  const canImport = computed(() => !!preview.value && !step.value && !isBlocked.value)

  const formOf = (archive: File, sections?: string) => ({
    file: archive,
    mode: importMode.value,
    target_bot_id: isOverwrite.value ? targetBotId : undefined,
    ...(sections && { sections }),
    passphrase: passphrase.value || undefined,
  })

  async function loadPreview() {
    if (!file.value) return
    const isCurrent = previews.supersede()
    const body = formOf(file.value)
    step.value = 'previewing'
    previewFailure.message.value = ''
    const { data, error } = await postBotsBackupImportPreview({ body })
    if (!isCurrent()) return
    step.value = undefined
    preview.value = data
    sectionStates.value = mergeAll(data?.sections, hasContent)
    wasPassphraseRefused.value = !!body.passphrase && !!data?.requires_passphrase
    if (!data) previewFailure.setError(error, () => t('bots.backup.previewFailed'))
  }
  watch(importMode, loadPreview)

  function setFile(next?: File) {
    if (step.value) return
    file.value = next
    preview.value = undefined
    previewFailure.message.value = ''
    passphrase.value = ''
    unsettled = undefined
    void loadPreview()
  }
  // Another window may switch the team, which must not get the former one's bot.
  watch(currentTeamId, () => {
    previews.advance()
    if (step.value === 'previewing') step.value = undefined
    setFile()
  })

  function announce(imported: Record<string, unknown>, warnings: unknown) {
    const summary = EXPORT_SECTIONS.filter((key) => Number(imported[key]) > 0)
      .map((key) => `${imported[key]} ${t(`bots.backup.sections.${key}`)}`)
      .join(', ')
    toast.success(summary ? t('bots.backup.importedSummary', { summary }) : t('bots.backup.importedNothing'))
    if (Array.isArray(warnings) && warnings.length > 0)
      toast.warning(t('bots.backup.importWarnings', { count: warnings.length }))
  }

  function upload(archive: File) {
    const withProfile = isOverwrite.value && overwriteProfile.value
    const sections = JSON.stringify({ ...sectionStates.value, ...(withProfile && { profile: 'merge' }) })
    const choices = `${importMode.value} ${sections}`
    if (unsettled?.choices !== choices) unsettled = { choices, key: randomUUID() }
    const formData = new FormData()
    for (const [name, value] of Object.entries(formOf(archive, sections)))
      if (value) formData.append(name, value)
    return uploadWithProgress({
      url: '/bots/backup/import',
      formData,
      idempotencyKey: unsettled.key,
      onProgress({ percent }) {
        uploadPercent.value = percent
      },
    })
  }

  async function handleImport() {
    if (!canImport.value || !file.value) return
    const changesChats = isOverwrite.value && isChosen(sectionStates.value, 'history')
    step.value = 'importing'
    uploadPercent.value = 0
    let result: Record<string, unknown>
    try {
      result = asRecord(await upload(file.value))
    } catch (error) {
      if (!shouldPreserveIdempotencyKeyOnError(error)) unsettled = undefined
      toastApiError(error, t('bots.backup.importFailed'))
      return
    } finally {
      step.value = undefined
    }
    const botId = asText(result.bot_id)
    announce(asRecord(result.imported), result.warnings)
    setFile()
    // Refreshed here, not by the caller: the user may have left the panel meanwhile.
    const ofThisBot = cache.getEntries({ predicate: ({ key }) => key.includes(botId) })
    void refreshQueries(cache, getBotsQueryKey(), ...ofThisBot.map(({ key }) => key))
    if (changesChats) void useChatStore().reloadHistory(botId)
    if (botId) onImported(botId)
  }

  return {
    file,
    preview,
    previewError: previewFailure.error,
    sections: computed(() => sectionItems(preview.value?.sections, hasContent)),
    passphrase,
    wasPassphraseRefused,
    importMode,
    isOverwrite,
    overwriteProfile,
    sectionStates,
    step,
    uploadPercent,
    canImport,
    setFile,
    loadPreview,
    handleImport,
  }
}
