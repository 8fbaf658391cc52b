/** What a window keeps of every bot that it worked with: the last layout, and the last numbers of its tabs. */
import { toRaw } from 'vue'
import { asRecord, isRecord, parseJson } from '@/utils/records'
import { safeLocalGet, safeLocalRemove, safeSessionGet, safeSessionRemove } from '@/utils/safe-storage'
import { useTabScopedStorage } from '@/utils/tab-scoped-storage'
import type { WorkbenchState } from '@/workbench'
import {
  COUNTER_KEY,
  maxCountersInState,
  nextTabNumber,
  NUMBERED_TAB_KINDS,
  type NumberedTabKind,
  safeCounter,
  type TabCounters,
} from './counters'

export const WORKBENCH_STORAGE_KEY = 'tavro:workbench:v1'
const OLDER_LAYOUT_KEY = 'workspace-layout'
const LEGACY_STORAGE_KEYS = ['workspace-tabs', 'workspace-panes', OLDER_LAYOUT_KEY]
const CHAT_DRAFTS_STORAGE_KEY = 'chat-input-drafts'

export interface WorkbenchBotRecord extends TabCounters {
  /** The layout as it was stored. It is checked and repaired when the bot is opened. */
  workbench: unknown
}

const emptyBotRecord = (): WorkbenchBotRecord => ({
  workbench: null,
  terminalCounter: 0,
  browserCounter: 0,
  scheduleCounter: 0,
  chatCounter: 0,
})

export function createBotRecords() {
  removeOlderLayouts()
  const records = useTabScopedStorage<Record<string, WorkbenchBotRecord>>(
    WORKBENCH_STORAGE_KEY,
    {},
    { seed: true, seedFrom: withOtherWindows },
  )
  /** The bots that this window has worked with. A fresh window finds the others as some other window left them. */
  const changed = new Set<string>()

  function withOtherWindows(own: string | null): string {
    const mine = asRecord(parseJson(own))
    const { ...all } = asRecord(parseJson(safeLocalGet(WORKBENCH_STORAGE_KEY)))
    for (const botId of changed) {
      if (botId in mine) all[botId] = mine[botId]
      else delete all[botId]
    }
    return JSON.stringify(all)
  }

  /** The storage may hold anything, so a record is checked when it is used. */
  const all = () => asRecord(toRaw(records.value)) as Record<string, WorkbenchBotRecord>

  function write(botId: string, record: WorkbenchBotRecord): WorkbenchBotRecord {
    changed.add(botId)
    records.value = { ...all(), [botId]: record }
    return record
  }

  /** Returns the bot's record, and creates or repairs it if need be. */
  function ensureBotRecord(botId: string): WorkbenchBotRecord | null {
    const id = botId.trim()
    if (!id) return null
    const stored = all()[id]
    if (!isRecord(stored)) return write(id, emptyBotRecord())
    const { max } = maxCountersInState(stored.workbench)
    const counters: Partial<TabCounters> = {}
    for (const kind of NUMBERED_TAB_KINDS) {
      const counter = Math.max(safeCounter(stored[COUNTER_KEY[kind]]), max[kind])
      if (counter !== stored[COUNTER_KEY[kind]]) counters[COUNTER_KEY[kind]] = counter
    }
    if (Object.keys(counters).length === 0) return stored
    return write(id, { ...emptyBotRecord(), ...stored, ...counters })
  }

  function patchBotRecord(botId: string, patch: Partial<WorkbenchBotRecord>) {
    const record = ensureBotRecord(botId)
    if (record) write(botId.trim(), { ...record, ...patch })
  }

  function allocateTabNumber(
    botId: string,
    kind: NumberedTabKind,
    layout: WorkbenchState,
    isStoredLayoutWaiting: boolean,
  ): number {
    const record = ensureBotRecord(botId) ?? emptyBotRecord()
    const { number, counter } = nextTabNumber(kind, {
      counter: record[COUNTER_KEY[kind]],
      layout,
      stored: record.workbench,
      isStoredLayoutWaiting,
    })
    patchBotRecord(botId, { [COUNTER_KEY[kind]]: counter })
    return number
  }

  function removeBotRecord(botId: string) {
    changed.add(botId)
    const { [botId]: _removed, ...others } = all()
    records.value = others
  }

  return { ensureBotRecord, patchBotRecord, allocateTabNumber, removeBotRecord }
}

export type BotRecords = ReturnType<typeof createBotRecords>

/** Removes the layouts of older versions, which can't be read any more, and the drafts written in their tabs. */
function removeOlderLayouts() {
  const isUpgrade =
    safeLocalGet(OLDER_LAYOUT_KEY) !== null &&
    safeLocalGet(WORKBENCH_STORAGE_KEY) === null &&
    safeSessionGet(WORKBENCH_STORAGE_KEY) === null
  for (const key of LEGACY_STORAGE_KEYS) {
    safeLocalRemove(key)
    safeSessionRemove(key)
  }
  if (isUpgrade) safeLocalRemove(CHAT_DRAFTS_STORAGE_KEY)
}
