/** Translates what an agent's runtime reports. A text of the server's own always wins. */
import type { RuntimeCommand, RuntimeCommandResult, RuntimeControls, RuntimeMode } from '@tavro/sdk'
import { agentQuotaResetTime } from './agent-quota'
import { asRecord, asText, isRecord, type OpenRecord } from './records'

/** The catalog's text for a key, else the fallback. Placeholders stay as they are. */
export type CatalogLookup = (key: string, fallback: string) => string

/**
 * Looks under the key joined with the field, such as `mode.name` for the key `mode`. The empty
 * fallback makes a missing translation falsy, so the result is either a text with content or
 * undefined, and callers can add their own fallback with `??`.
 */
function ownOrCatalogText(own: string | undefined, key: string | undefined, field: string, t: CatalogLookup) {
  return own || (key && t(`${key}.${field}`, '')) || undefined
}

export function localizeRuntimeCommand(command: RuntimeCommand, t: CatalogLookup): RuntimeCommand {
  const text = (field: 'description' | 'input_hint' | 'running_text' | 'completed_text') =>
    ownOrCatalogText(command[field], command.i18n_key, field, t)
  return {
    ...command,
    description: text('description'),
    input_hint: text('input_hint'),
    running_text: text('running_text'),
    completed_text: text('completed_text'),
  }
}

/**
 * A mode needs something to show, so its id stands in when neither the server nor the catalog
 * names it. A missing description just stays undefined.
 */
export const localizeRuntimeMode = (mode: RuntimeMode, t: CatalogLookup): RuntimeMode => ({
  ...mode,
  name: ownOrCatalogText(mode.name, mode.i18n_key, 'name', t) ?? mode.id,
  description: ownOrCatalogText(mode.description, mode.i18n_key, 'description', t),
})

export function localizeRuntimeControls(
  controls: RuntimeControls | undefined,
  t: CatalogLookup,
): RuntimeControls | undefined {
  if (!controls) return undefined
  // Both groups hold their modes in the same field. A missing group or list stays undefined, and
  // the other fields of a group are carried over.
  const withModes = <Group extends { available_modes?: RuntimeMode[] }>(group: Group | undefined) =>
    group && { ...group, available_modes: group.available_modes?.map((mode) => localizeRuntimeMode(mode, t)) }
  return {
    ...controls,
    commands: controls.commands?.map((command) => localizeRuntimeCommand(command, t)),
    modes: withModes(controls.modes),
    plan_mode: withModes(controls.plan_mode),
  }
}

/**
 * The lines come in this order, whatever the order in the data. `limits` is printed from here only
 * when it is a plain value; a record is left to `limitLines`.
 */
const STATUS_FIELDS = [
  'session_id',
  'thread_id',
  'model',
  'permission_mode',
  'status',
  'tokens',
  'context_window',
  'limits',
]
const USAGE_FIELDS = [
  'input_tokens',
  'output_tokens',
  'cache_read_input_tokens',
  'cache_creation_input_tokens',
]

/**
 * Builds the lines in three runs: plain status fields, token counts from `usage`, then the limits.
 * Fields outside the two lists are not shown.
 */
function statusLines(status: OpenRecord, t: CatalogLookup, locale: string): string[] {
  const label = (key: string) => t(`runtime.result.fields.${key}`, key)
  const written = (value: unknown) => {
    // Null is a value reported as unknown and gets a text for that, while `fieldLines` leaves out
    // undefined fields altogether.
    if (value === null) return t('runtime.result.unknown', '')
    return typeof value === 'number' ? value.toLocaleString(locale) : String(value)
  }
  const fieldLines = (record: OpenRecord, keys: string[]) =>
    keys
      .filter((key) => record[key] !== undefined && !isRecord(record[key]))
      .map((key) => `${label(key)}: ${written(record[key])}`)

  // A limit without a numeric percentage gives no line, and one without a reset time gives the
  // percentage alone, as in "primary: 40%".
  const limitLines = ['primary', 'secondary'].flatMap((key) => {
    const { usedPercent, resetsAt } = asRecord(asRecord(status.limits)[key])
    if (typeof usedPercent !== 'number') return []
    const used = `${label(key)}: ${written(usedPercent)}%`
    if (typeof resetsAt !== 'number') return used
    // `resetsAt` counts in seconds, while `Date` takes milliseconds.
    const time = agentQuotaResetTime(new Date(resetsAt * 1000), locale)
    // The lookup leaves placeholders alone, so the time is filled in here. Without a translation
    // the fallback shows just the time.
    return `${used} · ${t('runtime.result.resets', '{time}').replace('{time}', time)}`
  })
  return [
    ...fieldLines(status, STATUS_FIELDS),
    ...fieldLines(asRecord(status.usage), USAGE_FIELDS),
    ...limitLines,
  ]
}

/**
 * An entry is a bare name or a record with one; anything else is skipped. For `mcp` the `status`
 * comes before `authStatus`, and without a detail the dash is left out too.
 */
function entryLines(command: 'skills' | 'mcp', entries: unknown[]): string[] {
  return entries.flatMap((entry) => {
    if (typeof entry === 'string') return `- ${entry}`
    const { name, description, status, authStatus } = asRecord(entry)
    if (typeof name !== 'string') return []
    const detail = command === 'skills' ? asText(description) : asText(status) || asText(authStatus)
    return detail ? `- ${name} — ${detail}` : `- ${name}`
  })
}

/** Readable lines for the data of the commands whose shape is known. */
export function commandSummary(
  command: string,
  data: unknown,
  t: CatalogLookup,
  locale: string,
): string | undefined {
  // Lines that come out empty count as no summary, so that the caller shows the JSON instead of
  // nothing.
  if (command === 'status' && isRecord(data)) return statusLines(data, t, locale).join('\n') || undefined
  if ((command !== 'skills' && command !== 'mcp') || !Array.isArray(data)) return undefined
  // An empty list is told apart from one whose entries can't be read: it gets a text of its own,
  // the other gives undefined.
  if (data.length === 0) return t('runtime.result.empty', '')
  return entryLines(command, data).join('\n') || undefined
}

/** Folds notice, text and data into one text. The result keeps its raw data only if the text has a summary of it. */
export function localizeRuntimeCommandResult<Result extends RuntimeCommandResult>(
  result: Result,
  t: CatalogLookup,
  locale: string,
  command = '',
): Result & { text: string } {
  const { notice, text, text_key, data } = result
  // Only null and undefined count as no data; 0, `false` and an empty list are still shown.
  const hasData = data !== undefined && data !== null
  const summary = hasData ? commandSummary(command, data, t, locale) : undefined
  // The parts stand in reading order, and falsy ones are dropped before joining. Data without a
  // summary appears as indented JSON.
  const parts = [
    notice && t(`runtime.result.notices.${notice}`, notice),
    text || (text_key && t(text_key, '')),
    hasData && (summary ?? JSON.stringify(data, null, 2)),
  ]
  // Items without a catalog key pass through unchanged. For the others the title is looked up as
  // `name`, not `title`, and falls back to the id.
  const items = result.items?.map((item) => {
    if (!item.i18n_key) return item
    const title = ownOrCatalogText(item.title, item.i18n_key, 'name', t) ?? item.id
    return {
      ...item,
      title,
      description: ownOrCatalogText(item.description, item.i18n_key, 'description', t),
    }
  })
  // The spread comes first so that the folded text, the data and the items replace the originals.
  // The input result itself isn't changed.
  return { ...result, text: parts.filter(Boolean).join('\n\n'), data: summary ? data : undefined, items }
}
