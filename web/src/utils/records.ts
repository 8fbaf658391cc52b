/** Reads values whose shape is not known: stored JSON, tool arguments, metadata, error bodies. */
import { asRecord, asText, firstText, isRecord, type OpenRecord, parseJson } from '@shared/records'

export * from '@shared/records'

export const isText = (value: unknown): value is string => typeof value === 'string'

export const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)

export const isAmount = (value: unknown): value is number => isFiniteNumber(value) && value >= 0

/** The number itself; undefined for anything else, also for NaN and the infinities. */
export const finiteNumber = (value: unknown) => (isFiniteNumber(value) ? value : undefined)

/** Whether two values make the same JSON. The order of their fields counts. */
export const isSameJson = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** What a form began with, and what it holds now. */
export interface Edits<Value> {
  former: Value
  edited: Value
}

/**
 * Puts what was edited over what the server has now, so that a colleague's change of another field stays. Records are
 * taken field by field, lists and single values as one.
 */
export function withEdits<Value>(latest: Value, { former, edited }: Edits<Value>): Value {
  if (isSameJson(former, edited)) return latest
  const sides = [latest, former, edited]
  if (!sides.every((side) => side === undefined || isRecord(side))) return edited
  const [now, before, after] = [asRecord(latest), asRecord(former), asRecord(edited)]
  const fields = Object.keys({ ...now, ...before, ...after })
    .map((key) => [key, withEdits(now[key], { former: before[key], edited: after[key] })] as const)
    .filter(([, value]) => value !== undefined)
  return Object.fromEntries(fields) as Value
}

/** The first text among the fields that isn't blank. */
export function pickString(record: OpenRecord, ...keys: string[]): string {
  return firstText(...keys.map((key) => record[key]))
}

/** Like `pickString`, but doesn't trim the text. */
export function pickRawString(record: OpenRecord, ...keys: string[]): string {
  return keys.map((key) => asText(record[key])).find(Boolean) ?? ''
}

/** The fields that hold a text; undefined when there is none. */
export function stringRecord(record: unknown): Record<string, string> | undefined {
  const texts = Object.entries(asRecord(record)).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  return texts.length > 0 ? Object.fromEntries(texts) : undefined
}

/** The body of an answer: parsed if it is JSON, else as text. */
export function parsedOrText(text: string): unknown {
  const parsed = parseJson(text)
  return parsed === undefined ? text : parsed
}

/** A deep copy of plain data. Made through JSON, since a reactive record cannot be cloned structurally. */
export const plainCopy = <Value>(value: Value): Value =>
  typeof value === 'object' && value !== null ? (JSON.parse(JSON.stringify(value)) as Value) : value
