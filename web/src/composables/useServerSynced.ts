/**
 * Forms that follow the server while it changes too. A field that the user has not touched takes the server's value;
 * one that they changed keeps theirs until it is saved, or until the form shows another record.
 */
import { readonly, type Ref, shallowRef, watch } from 'vue'
import { isSameJson, plainCopy, withEdits } from '@/utils/records'

export type ServerSyncOptions<Source, Value> = {
  source: () => Source
  server: (source: Source) => Value
  /** Names what the form shows: a record's id, or the draft of one that does not exist yet. */
  identity: (source: Source) => unknown
  deep?: boolean
}

type Fields = Record<string, unknown>

export function useServerSyncedRecord<Form extends object, Source>(
  form: Form,
  {
    onSync,
    ...options
  }: ServerSyncOptions<Source, Partial<Form>> & {
    onSync?: (hardReset: boolean, synced: Readonly<Partial<Form>>) => void
  },
) {
  const fields = form as Fields
  return followServer(options, {
    initial: {} as Partial<Form>,
    current: () => form,
    take(server: Fields, next: Fields) {
      for (const key of Object.keys({ ...fields, ...next })) {
        if (!(key in next)) delete fields[key]
        // Copy the value, or the user's changes would look like the server's.
        else if (!isSameJson(fields[key], next[key])) fields[key] = plainCopy(next[key])
      }
      // Keep the order of the form: callers compare the two as JSON text.
      const keys = Object.keys({ ...fields, ...server }).filter((key) => key in server)
      return Object.fromEntries(keys.map((key) => [key, server[key]])) as Partial<Form>
    },
    onSync,
  })
}

export function useServerSyncedScalar<Value, Source>(
  target: Ref<Value>,
  { onSync, ...options }: ServerSyncOptions<Source, Value> & { onSync?: (hardReset: boolean) => void },
) {
  return followServer(options, {
    initial: undefined as Value,
    current: () => target.value,
    take(server, next) {
      target.value = plainCopy(next)
      return server
    },
    onSync: (hardReset) => onSync?.(hardReset),
  })
}

type Following<Value> = {
  initial: Value
  current: () => Value
  /** Writes `next`, the server's values with the user's edits, into the form. Returns the new baseline. */
  take: (server: Value, next: Value) => Value
  onSync?: (hardReset: boolean, synced: Value) => void
}

function followServer<Source, Value>(
  { source, server, identity, deep }: ServerSyncOptions<Source, Value>,
  { initial, current, take, onSync }: Following<Value>,
) {
  const synced = shallowRef(initial)
  let shown: unknown

  watch(
    source,
    (next) => {
      const nextShown = identity(next)
      const hardReset = nextShown !== shown
      shown = nextShown
      const stored = server(next)
      const edits = { former: synced.value, edited: current() }
      synced.value = plainCopy(take(stored, hardReset ? stored : withEdits(stored, edits)))
      onSync?.(hardReset, synced.value)
    },
    { immediate: true, deep, flush: 'sync' },
  )

  return {
    /** What the server held at the last sync or save. */
    synced: readonly(synced) as Readonly<Ref<Value>>,
    /**
     * Call after a save with the values that were sent: what was typed meanwhile then survives the refetch. When the
     * save created the record, name the identity that it will have.
     */
    markClean(baseline: Value = current(), nextIdentity?: unknown) {
      synced.value = plainCopy(baseline)
      if (nextIdentity !== undefined) shown = nextIdentity
    },
  }
}
