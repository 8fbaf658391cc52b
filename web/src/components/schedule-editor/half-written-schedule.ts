/** Keeps unsaved forms of schedules: their tabs are made anew after a look at another bot, a reload or a restart. */
import type { ScheduleRecord } from '@tavro/sdk'
import { type Ref, watch } from 'vue'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { keepValue, keptValues, readKeptValue } from '@/utils/kept-values'
import { isSameJson, plainCopy } from '@/utils/records'
import { openWindowIds, windowId } from '@/utils/window-identity'
import { changeOf, changesToFollow, draftOf, type ScheduleDraft } from './schedule-draft'

const HALF_WRITTEN = 'half-written-schedule:'

interface ScheduleTab {
  botId: string
  tabId: string
}

interface HalfWritten extends ScheduleTab {
  windowId: string
  draft: ScheduleDraft
  /** The server's record when the draft was written; undefined for a new schedule. */
  record?: ScheduleRecord
}

const nameOf = ({ windowId, botId, tabId }: ScheduleTab & { windowId: string }) =>
  `${HALF_WRITTEN}${windowId}:${botId}:${tabId}`

const ownNameOf = ({ botId, tabId }: ScheduleTab) => nameOf({ windowId: windowId(), botId, tabId })

export interface ScheduleSave {
  sent: ScheduleDraft
  answer: Promise<ScheduleRecord>
  /** The latest form of the tab. */
  form?: symbol
}
/** Saves that are not finished. The tab's next form goes on with them, or it would create the schedule once more. */
const saves = new Map<string, ScheduleSave>()
export const runningSave = (tab: ScheduleTab) => saves.get(ownNameOf(tab))
export const keepSave = (tab: ScheduleTab, save: ScheduleSave) => saves.set(ownNameOf(tab), save)
export const forgetSave = (tab: ScheduleTab) => saves.delete(ownNameOf(tab))

/** Drops the draft of a form that was saved or cancelled. */
export function forgetHalfWritten(tab: ScheduleTab) {
  forgetSave(tab)
  keepValue(ownNameOf(tab), undefined)
}

/** Whether the tab's form holds changes that are not saved. */
export const isHalfWritten = (tab: ScheduleTab) => readKeptValue(ownNameOf(tab)) !== undefined

export function useHalfWrittenSchedule(
  { botId, tabId }: ScheduleTab,
  draft: Ref<ScheduleDraft>,
  edited: Readonly<Ref<ScheduleRecord | undefined>>,
) {
  const hasNothingToSave = () => isSameJson(changeOf(draft.value), changeOf(draftOf(edited.value)))
  /** Whether nobody has typed anything. The form may have chosen a model by itself. */
  const isUntouched = () =>
    isSameJson({ ...draft.value, execution: {} }, { ...draftOf(edited.value), execution: {} })
  // The tab in which a schedule was begun has an id of its own until a narrow window makes the tabs anew.
  const { tabs } = useWorkspaceTabsStore().workbench
  const isOfGoneTab = (kept: HalfWritten) => !tabs[kept.tabId]
  const found = (keptValues(HALF_WRITTEN) as HalfWritten[])
    .filter((kept) => kept.botId === botId && kept.record?.id === edited.value?.id)
    .filter((kept) => kept.tabId === tabId || isOfGoneTab(kept))
    .sort((a, b) => Number(b.tabId === tabId) - Number(a.tabId === tabId))

  function restore({ draft: written, record }: HalfWritten) {
    const news = record && edited.value ? changesToFollow(written, draftOf(record), edited.value) : {}
    draft.value = plainCopy({ ...draft.value, ...written, ...news })
  }

  async function takeOverFromClosedWindow() {
    const open = await openWindowIds()
    const left = found.find((kept) => !open.has(kept.windowId))
    if (!left || !isUntouched()) return
    restore(left)
    keepValue(nameOf(left), undefined)
  }

  watch(
    [draft, edited],
    () => {
      if (hasNothingToSave()) forgetHalfWritten({ botId, tabId })
      else {
        const kept = { windowId: windowId(), botId, tabId, draft: draft.value, record: edited.value }
        keepValue(nameOf(kept), kept)
      }
    },
    { deep: true },
  )

  const own = found.find((kept) => kept.windowId === windowId())
  if (own) {
    if (own.tabId !== tabId) {
      const save = runningSave(own)
      forgetHalfWritten(own)
      if (save) keepSave({ botId, tabId }, save)
    }
    restore(own)
  } else if (found.length > 0) void takeOverFromClosedWindow()
}
