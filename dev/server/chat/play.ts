import { randomUUID } from 'node:crypto'
import type { OutgoingAnswer, UserInputAnswer, UserInputQuestion } from '@/store/chat/types'
import type { Step } from '../seed/sections'
import type { ToolBlock } from '../world/session'
import { reportCompaction } from './activity'
import { applyToWorkspace } from './files'
import { paced } from './pace'
import { type Decision, type Run, RunFailed } from './run'
import { withSubagentSessions } from './subagents'

/** The speed of a fast model: 8 characters every 20 milliseconds. */
const TYPING = { size: 8, every: 20 }
const ARGUMENTS_MS = 350
const WORK_SECONDS = 0.8

/** Goes through the blocks of a reply as a bot would: thinking, working and typing take their time. */
export async function play(run: Run, steps: readonly Step[]) {
  let decided: Decision | undefined
  for (let index = 0; index < steps.length; index++) {
    const step = steps[index] as Step
    if (step.onlyIf && step.onlyIf !== decided?.kind) continue
    if (step.block.type === 'tool') {
      const calls = sideBySide(steps.slice(index))
      index += calls.length - 1
      decided = (await Promise.all(calls.map((call) => work(run, call)))).at(-1) ?? decided
    } else await show(run, step, decided)
    await takeSteers(run)
  }
}

/** Answers the steps that run together: calls that need approval and follow each other ask at the same time. */
function sideBySide([first, ...others]: Step[]): Step[] {
  const end = others.findIndex(({ approval }) => !approval)
  return first?.approval ? [first, ...others.slice(0, end < 0 ? undefined : end)] : [first as Step]
}

async function show(run: Run, { block, seconds = 0 }: Step, decided: Decision | undefined) {
  if (block.type === 'text') {
    return write(
      run,
      decided ? block.content.replace('{answers}', () => inWords(run, decided)) : block.content,
    )
  }
  if (block.type === 'error') throw new RunFailed(block.code ?? '', block.args)
  const id = run.nextId
  if (block.type === 'reasoning') {
    const pieces = inPieces(block.content, TYPING.size)
    run.put({ id, type: 'reasoning', content: '' })
    await stream(run, id, pieces, (seconds * 1000) / pieces.length)
    return run.put({ ...block, id })
  }
  run.put({ ...block, id })
  applyToWorkspace(run.state, run.chat.record.bot_id, block)
  const isCompacting = block.type === 'status' && block.name === 'compacting'
  if (isCompacting) reportCompaction(run.state, run.chat, true)
  try {
    await run.pause(seconds * 1000)
  } finally {
    if (isCompacting) reportCompaction(run.state, run.chat, false)
  }
}

const inPieces = (text: string, size: number) => text.match(new RegExp(`.{1,${size}}`, 'gsu')) ?? []

/** Adds a text to the reply, piece by piece. */
export async function write(run: Run, text: string, { size, every } = TYPING) {
  const id = run.nextId
  run.put({ id, type: 'text', content: '' })
  await stream(run, id, inPieces(text, size), every)
}

async function stream(run: Run, id: number, pieces: string[], every: number) {
  const started = performance.now()
  for (const [index, piece] of pieces.entries()) {
    run.append(id, piece)
    // Timers are late, so a piece goes out at once when it is due already.
    const isDue = performance.now() - started > paced(run.state, (index + 1) * every)
    if (!isDue || index % 100 === 99) await run.pause(isDue ? 0 : every)
  }
}

/** Writes a reply to what the user has added to the run. */
export async function takeSteers(run: Run) {
  for (let added = run.takeSteers(); added.length > 0; added = run.takeSteers()) {
    await write(run, `Noted, I'll keep to that from here on: ${added.join('; ')}`)
  }
}

/** Shows a tool call from its name to its result, and answers the user's decision about it. */
async function work(
  run: Run,
  { block, approval, seconds = WORK_SECONDS }: Step,
): Promise<Decision | undefined> {
  const { input, output, diff, ...call } = block as ToolBlock
  const id = run.nextId
  const started: ToolBlock = { ...call, id, tool_call_id: `call_${randomUUID().slice(0, 8)}`, running: true }
  // The arguments of a call arrive after its name.
  run.put(started)
  await run.pause(ARGUMENTS_MS)

  let shown: ToolBlock = { ...started, input }
  let decision: Decision | undefined
  if (block.type === 'tool' && block.name === 'ask_user') return askUser(run, shown)
  if (approval) {
    const request = { approval_id: randomUUID(), short_id: String(id + 1), options: approval }
    const waiting = { ...request, status: 'pending', can_approve: true }
    decision = await run.ask({ ...shown, approval: waiting }, request.approval_id)
    shown = { ...shown, approval: { ...request, status: decision.kind, can_approve: false } }
    if (decision.kind === 'rejected') {
      const text = ['The person rejected this call.', decision.reason].filter(Boolean).join(' ')
      run.put({ ...shown, running: false, output: { isError: true, content: [{ type: 'text', text }] } })
      return decision
    }
  }
  run.put(shown)
  const lines = printedLines(output)
  for (const line of lines) {
    await run.pause((seconds * 1000) / (lines.length + 1))
    run.progress(id, line)
  }
  await run.pause((seconds * 1000) / (lines.length + 1))
  const done = {
    ...shown,
    running: false,
    output: withSubagentSessions(run, block as ToolBlock),
    diff,
    elapsed_time_seconds: seconds,
    // The output has these lines now, and the page would show both.
    ...(lines.length > 0 && { progress: [] }),
  }
  run.put(done)
  applyToWorkspace(run.state, run.chat.record.bot_id, done)
  return decision
}

/** The lines that a command prints, which are shown while it runs. */
function printedLines(output: unknown): string[] {
  const { stdout } = (output as { structuredContent?: { stdout?: string } }).structuredContent ?? {}
  return stdout?.split('\n').filter(Boolean) ?? []
}

async function askUser(run: Run, block: ToolBlock): Promise<Decision> {
  const questions = (block.input?.questions ?? []) as UserInputQuestion[]
  const request = { user_input_id: randomUUID(), questions }
  const decision = await run.ask(
    { ...block, user_input: { ...request, status: 'pending', can_respond: true } },
    request.user_input_id,
  )
  const answers =
    decision.kind === 'answered' ? decision.answers.map((answer) => toWords(questions, answer)) : []
  const status = decision.kind === 'answered' ? 'submitted' : 'canceled'
  run.put({
    ...block,
    running: false,
    user_input: { ...request, status, can_respond: false, answers },
    output: { structuredContent: { status, answers } },
  })
  return decision
}

function toWords(questions: UserInputQuestion[], answer: OutgoingAnswer): UserInputAnswer {
  const question = questions.find(({ id }) => id === answer.question_id)
  const { option_ids = [], ...given } = { option_ids: [], ...answer }
  const selected = option_ids.map((id: string) => ({
    id,
    label: question?.options?.find((option) => option.id === id)?.label ?? id,
  }))
  return { ...given, question: question?.text ?? '', ...(selected.length > 0 && { selected }) }
}

/** The answers as a list, for the reply that builds on them. */
function inWords(run: Run, decided: Decision): string {
  const asked = run.blocks.findLast((block) => block.type === 'tool' && block.user_input)
  const answers = (asked?.type === 'tool' && asked.user_input?.answers) || []
  if (decided.kind !== 'answered') return ''
  return answers
    .map(({ question, selected = [], custom_text, text }) => {
      const words = [...selected.map(({ label }) => label), custom_text, text].filter(Boolean).join(', ')
      return `- **${question}** ${words || 'no answer'}`
    })
    .join('\n')
}
