import { useQueryCache } from '@pinia/colada'
import { type BotRecord, getBotsQueryKey, putBotsById } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { reactive, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import {
  botSettingsQueryKey,
  patchCachedBotSettings,
  useBotSettingsQuery,
  changeBotSettings,
} from '@/composables/api/useBotSettings'
import { type AutosaveJob, useAutosaveQueue } from '@/composables/use-autosave-queue'
import { apiErrorStatus, parseTavroError } from '@/lib/api-error'
import { apiErrorToastOptions, toastApiError } from '@/lib/api-error-toast'
import { saveQueryCacheToDiskNow } from '@/lib/query-cache-persistence'
import { refreshQueries } from '@/lib/refresh-queries'
import {
  DEFAULT_SETTINGS_FORM,
  pickFields,
  SETTINGS_FIELD_KEYS,
  settingsFields,
  type SettingsForm,
} from './settings-form'
import { useNameCheck } from './useNameCheck'

type Field = keyof SettingsForm
type Job = AutosaveJob<SettingsForm>

export interface SettingsFormOptions {
  botId: string
  bot: () => BotRecord | undefined
  /** Called before anything is read again, since the former name no longer finds the bot. */
  onRenamed: (saved: BotRecord, formerName: string) => Promise<void>
}

function isNameConflict(error: unknown): boolean {
  const code = parseTavroError(error)?.code
  return code ? code === 'bot.name_taken' : apiErrorStatus(error) === 409
}

/** A form that saves each change by itself, and follows the server in every field that is not being changed. */
export function useSettingsForm({ botId, bot, onRenamed }: SettingsFormOptions) {
  const { t } = useI18n()
  const cache = useQueryCache()
  const settings = useBotSettingsQuery(botId)
  const form = reactive({ ...DEFAULT_SETTINGS_FORM })
  const synced = reactive({ ...DEFAULT_SETTINGS_FORM })

  const nameStatus = useNameCheck({
    botId,
    typed: () => form.name,
    saved: () => synced.name,
    onAvailable: () => scheduleSync(),
  })

  function reportFailure(error: unknown) {
    toastApiError(error, t('common.saveFailed'))
    // Without an answer, it may have been saved.
    void refreshQueries(cache, botSettingsQueryKey(botId), ['bot'])
  }
  const changeBot = (body: Partial<SettingsForm>) =>
    putBotsById({ path: { id: botId }, body, throwOnError: true })
  const changeSettings = (body: Partial<SettingsForm>) => changeBotSettings(botId, body)

  const job = (payload: Job['payload'], send: (body: Job['payload']) => Promise<unknown>): Job => ({
    payload,
    save: () => send(payload),
    onError: reportFailure,
  })

  const nameJob = (name: string, formerName: string): Job => ({
    ...job({ name }, async (body) => onRenamed((await changeBot(body)).data, formerName)),
    rollback: false,
    onError(error) {
      const isTaken = isNameConflict(error)
      // A name that was typed meanwhile has a check of its own.
      if (form.name.trim() === name) nameStatus.value = isTaken ? 'taken' : 'idle'
      if (isTaken) toast.error(t('bots.nameStatus.taken'), apiErrorToastOptions(error))
      else reportFailure(error)
    },
  })

  function buildJobs(changed: Field[]): Job[] {
    const jobs: Job[] = []
    const changedSettings = SETTINGS_FIELD_KEYS.filter((key) => changed.includes(key))
    if (changedSettings.length > 0) jobs.push(job(pickFields(form, changedSettings), changeSettings))
    if (changed.includes('timezone')) jobs.push(job({ timezone: form.timezone }, changeBot))
    if (nameStatus.value === 'available') jobs.push(nameJob(form.name.trim(), bot()?.name ?? ''))
    return jobs
  }

  function onDrained(saved: Set<Field>) {
    const savedSettings = SETTINGS_FIELD_KEYS.filter((key) => saved.has(key))
    if (savedSettings.length > 0) {
      patchCachedBotSettings(cache, botId, pickFields(synced, savedSettings))
      saveQueryCacheToDiskNow(cache)
    }
    // The inherited and the effective zone are part of the settings.
    if (savedSettings.length > 0 || saved.has('timezone'))
      void refreshQueries(cache, botSettingsQueryKey(botId))
    // The page may know the bot by its name.
    if (saved.has('name') || saved.has('timezone')) void refreshQueries(cache, ['bot'])
    if (saved.has('name')) void refreshQueries(cache, getBotsQueryKey())
  }

  const { adopt, scheduleSync } = useAutosaveQueue({ form, synced, buildJobs, onDrained })
  watch(settings.data, (answer) => answer && adopt(settingsFields(answer)), { immediate: true })
  watch(
    bot,
    (answer) => {
      if (!answer) return
      // A blank at its end is no edit of the name.
      if (form.name.trim() === synced.name) form.name = synced.name
      adopt({ name: answer.name ?? '', timezone: answer.timezone ?? '' })
    },
    { immediate: true },
  )

  return { form, synced, nameStatus, settings }
}
