/*
 * Checks tab targets at run time and narrows their types for the caller. Untrusted values go
 * through a table with one predicate for each kind, while a typed tab needs only its kind
 * compared.
 */
import { isRecord, isText } from '@/utils/records'
import type { TabKind, TabOf, TabTarget, WorkbenchTab } from './types'

type Fields = Record<string, unknown>

const isFilled = (value: unknown) => isText(value) && value.trim() !== ''
/**
 * Instances count from 1: 0, 1.5 and the string '2' all fail.
 */
const isInstanceNumber = (value: unknown) => Number.isInteger(value) && Number(value) > 0

const isValid: Record<TabKind, (target: Fields) => boolean> = {
  chat: ({ sessionId }) => sessionId === null || isText(sessionId),
  file: ({ filePath }) => isFilled(filePath),
  preview: ({ filePath }) => isFilled(filePath),
  asset: ({ assetKey, name }) => isFilled(assetKey) && isText(name),
  terminal: ({ instance }) => isInstanceNumber(instance),
  browser: ({ instance, address }) => isInstanceNumber(instance) && isText(address),
  display: () => true,
  schedule: ({ scheduleId }) => scheduleId === undefined || isText(scheduleId),
}

/** Whether a value from outside, such as the device's storage, is a valid target. */
export function isValidTarget(value: unknown): value is TabTarget {
  // The own-key test keeps a kind such as 'toString' from finding an inherited function in the
  // table.
  if (!isRecord(value) || !isText(value.kind) || !Object.hasOwn(isValid, value.kind)) return false
  return isValid[value.kind as TabKind](value)
}

export function isTabOf<Kind extends TabKind>(tab: WorkbenchTab | undefined, kind: Kind): tab is TabOf<Kind> {
  return tab?.target.kind === kind
}
