import { reactive, toRaw, watch } from 'vue'
import { isSameJson } from '@/utils/records'

export type AutosaveJob<Form extends object> = {
  /** The values that this job saves; its keys are the fields that it covers. */
  payload: Partial<Form>
  save: () => Promise<unknown>
  /** False once the form shows something else than when the job was built. */
  isCurrent?: () => boolean
  /** False leaves the user's value in the form after a failure. */
  rollback?: boolean
  onSaved?: () => void
  onError?: (error: unknown) => void
}

export type AutosaveQueueOptions<Form extends object> = {
  form: Form
  /** What is known to be on the server. */
  synced: Form
  buildJobs: (changedKeys: (keyof Form)[]) => AutosaveJob<Form>[]
  /** Called once after each run that saved something. */
  onDrained?: (savedKeys: Set<keyof Form>) => void
}

const isSame = (a: unknown, b: unknown) => Object.is(toRaw(a), toRaw(b))

/** Saves a form while it is edited, one save at a time; edits made meanwhile go out with the next one. */
export function useAutosaveQueue<Form extends object>({
  form,
  synced,
  buildJobs,
  onDrained,
}: AutosaveQueueOptions<Form>) {
  let isSyncing = false
  let isQueued = false
  /** The fields being saved. One that the user sets back meanwhile equals `synced`, and yet holds an edit. */
  let inFlight: (keyof Form)[] = []

  /** Shows what the server has now. A field that holds an edit keeps it, and in `synced` the value that it began with. */
  function adopt(server: Partial<Form>) {
    for (const key of keysOf(server)) {
      const isEdited = inFlight.includes(key) || !isSame(form[key], synced[key])
      if (isEdited || isSameJson(synced[key], server[key])) continue
      form[key] = synced[key] = server[key] as Form[typeof key]
    }
  }

  function scheduleSync() {
    if (isSyncing) isQueued = true
    else void run()
  }

  async function run() {
    isSyncing = true
    const savedKeys = new Set<keyof Form>()
    try {
      await saveChanges(savedKeys)
    } finally {
      isSyncing = false
      if (savedKeys.size > 0) onDrained?.(savedKeys)
      if (isQueued) scheduleSync()
    }
  }

  /** Runs synchronously up to the first save, so that callers may show another form right after the call. */
  async function saveChanges(savedKeys: Set<keyof Form>) {
    /** The form's values at their last save. A job may store a trimmed value, and the field would look unsaved for ever. */
    const settled = new Map<keyof Form, unknown>()
    for (let isFailed = false; !isFailed;) {
      isQueued = false
      const changed = keysOf(form).filter(
        (key) =>
          !isSame(form[key], synced[key]) && !(settled.has(key) && isSame(settled.get(key), form[key])),
      )
      const jobs = changed.length > 0 ? buildJobs(changed) : []
      if (jobs.length === 0) return
      const given = new Map(changed.map((key) => [key, form[key]]))

      for (const job of jobs) {
        const keys = keysOf(job.payload)
        inFlight = keys
        const failure = await failureOf(job.save)
        inFlight = []
        const isCurrent = job.isCurrent?.() ?? true
        if (failure) {
          isFailed = true
          job.onError?.(failure.error)
          if (!isCurrent || job.rollback === false) continue
          for (const key of keys) if (isSame(form[key], job.payload[key])) form[key] = synced[key]
        } else {
          for (const key of keys) {
            savedKeys.add(key)
            if (!isCurrent) continue
            synced[key] = job.payload[key] as Form[typeof key]
            settled.set(key, given.get(key))
          }
          job.onSaved?.()
        }
      }
    }
  }

  return { adopt, scheduleSync, stop: watch(form, scheduleSync, { deep: true }) as () => void }
}

type ChoiceOptions<Value> = {
  /** What the server holds. */
  stored: () => Record<string, Value>
  /** Reads again what it has changed, which also drops a read that began before. */
  save: (id: string, value: Value, former: Value) => Promise<unknown>
  onError: (error: unknown) => void
}

/**
 * What is chosen by switches, boxes and lists, each under an id. A choice shows at once and saves itself: clicks come
 * faster than a distant server answers.
 */
export function useAutosavedChoices<Value>({ stored, save, onError }: ChoiceOptions<Value>) {
  const shown = reactive({}) as Record<string, Value>
  const synced: Record<string, Value> = {}
  const { adopt } = useAutosaveQueue({
    form: shown,
    synced,
    buildJobs: (ids) =>
      ids.map((id) => {
        const [value, former] = [shown[id]!, synced[id]!]
        return { payload: { [id]: value }, save: () => save(id, value, former), onError }
      }),
  })
  watch(stored, adopt, { immediate: true })
  return shown
}

const keysOf = <Fields extends object>(fields: Fields) => Object.keys(fields) as (keyof Fields)[]

async function failureOf(save: () => Promise<unknown>): Promise<{ error: unknown } | undefined> {
  try {
    await save()
    return undefined
  } catch (error) {
    return { error }
  }
}
