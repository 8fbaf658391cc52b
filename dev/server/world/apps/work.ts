/** Runs streamed operations, which go on when their caller has gone, and the scripts of tools. */
import { pause } from '../../chat/pace'
import type { Call } from '../../core/call'
import { Failure, failureBody } from '../../core/failure'
import { liveSlice, type State } from '../../core/state'
import { toolCopies, toolOf } from './tools'

/**
 * Runs long operations as jobs whose events travel over a topic named after the request.
 * `startJob` subscribes to that topic, starts the work without awaiting it, and returns a
 * generator that ends after the first "done" or "error" event. The work has to emit "done" itself,
 * since a normal return publishes nothing. `installTool` is work for such a job: it records the
 * tool's status before and after `writeScriptOutput`, which emits the log lines and throws when
 * the script is to fail.
 */
type LogEvent = { type: 'log'; stream: 'stdout' | 'stderr'; data: string }

/**
 * `emit` takes log lines besides the job's own events, so a `Job<never>` can emit nothing but log
 * lines.
 */
export interface Job<Event> {
  state: State
  botId: string
  requestId: string
  emit: (event: Event | LogEvent) => void
  wait: (ms: number) => Promise<void>
}

const LINE_MS = 280

/** The behaviour that the control address has arranged for the next script. */
export const nextScript = liveSlice(
  (): { fail?: boolean; lines?: number; until?: Promise<void>; release?: () => void } => ({}),
)

/** Starts the work, and answers with its events. A `Failure` of the work becomes the "error" event. */
export function startJob<Event extends { type: string }>(
  call: Pick<Call, 'state' | 'bot' | 'requestId' | 'listen'>,
  work: (job: Job<Event>) => Promise<void>,
) {
  const { state, requestId } = call
  // Read once, so that the waits and the check after a failure concern the run in which the job
  // began.
  const { uptime } = state
  const topic = `job ${requestId}`
  // Subscribing comes before the work starts, because the work runs synchronously up to its first
  // await and may emit before that.
  const events = call.listen<Event>(topic)
  const emit = (event: object) => state.publish(topic, event)
  const wait = (ms: number) => pause(state, ms, uptime)

  work({ state, botId: call.bot.id, requestId, emit, wait }).catch((error: unknown) => {
    if (uptime.aborted) return
    // An unexpected error is logged with its stack, while the reader gets a plain 500 "internal".
    if (!(error instanceof Failure)) state.log(`${topic} failed: ${(error as Error).stack}`)
    const failure = error instanceof Failure ? error : new Failure(500, 'internal')
    emit({ type: 'error', ...failureBody(failure, 'data', requestId) })
  })

  return (async function* () {
    for await (const event of events) {
      yield event
      // The check follows the yield, so the closing event still reaches the reader.
      if (event.type === 'done' || event.type === 'error') return
    }
  })()
}

async function writeScriptOutput(job: Job<never>, id: string, version: string) {
  const { fail, lines = 0, until } = nextScript(job.state)
  // The arrangement is reset before the first await, so it holds for one script even if another
  // starts meanwhile.
  Object.assign(nextScript(job.state), { fail: false, lines: 0, until: undefined })
  async function print(data: string, stream: LogEvent['stream'] = 'stdout') {
    job.emit({ type: 'log', stream, data })
    await job.wait(LINE_MS)
  }

  await print(`Resolving ${id} ${version} for linux-x64`)
  await print(`Downloading ${id}-${version}.tar.gz`)
  await until
  if (fail || version.includes('missing')) {
    await print('error: the download was refused (404)', 'stderr')
    throw new Failure(500, 'workspace_dependency.operation_failed')
  }
  for (let line = 1; line <= lines; line += 1) {
    job.emit({ type: 'log', stream: 'stdout', data: `Unpacking file ${line} of ${lines}` })
    if (line % 100 === 0) await job.wait(0)
  }
  await print('Checksum matches')
  await print(`Unpacking into /opt/tools/${id}/${version}`)
  await print('note: no manual pages were installed', 'stderr')
  await print(`Linked /opt/tools/bin/${id}`)
}

/** Installs a version of a tool. The copy that was there stays in effect until the new one is whole. */
export async function installTool(job: Job<never>, id: string, wanted = ''): Promise<string> {
  const definition = toolOf(id)
  if (!definition.platform_supported) throw new Failure(409, 'workspace_dependency.platform_unsupported')
  const version = wanted && wanted !== 'latest' ? wanted : definition.latest_version
  const copies = toolCopies(job.state, job.botId)
  const { installed_version, previous_version } = copies.get(id) ?? {}
  // This holds no status or error code, so a new attempt clears the `last_error_code` of an
  // earlier one.
  const before = { installed_version, previous_version, request_id: job.requestId }
  copies.set(id, { ...before, status: installed_version ? 'updating' : 'installing' })
  try {
    await writeScriptOutput(job, id, version)
  } catch (error) {
    const code = error instanceof Failure ? error.code : 'workspace_dependency.operation_interrupted'
    copies.set(id, { ...before, status: 'failed', last_error_code: code })
    throw error
  }
  // With 1.2 installed and 1.1 before it, installing 1.3 keeps 1.2 as the previous version, but
  // installing 1.2 again keeps 1.1.
  const kept = version === installed_version ? previous_version : installed_version
  copies.set(id, { ...before, status: 'installed', installed_version: version, previous_version: kept })
  return version
}
