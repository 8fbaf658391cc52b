/*
 * Checks what happens to the turns on screen when stored history arrives beside sends and live
 * runs. Most tests show one page, apply another and compare keys, rendered lines or the objects
 * themselves. Keys tell whether a turn kept its identity, lines whether it has the newer content,
 * and objects whether it would be drawn again. The later tests cover background tasks, whose state
 * is spread over system rows and tool calls, and the reading of raw records.
 */
import { describe, expect, it, vi } from 'vitest'
import { messageIdentityId } from '../../chat-list.normalize'
import { text, tool, userTurn, written } from '../chat.fixtures'
import { asked, exchanges, keys, lines, openTranscript, replied } from './transcript.fixtures'
import type { ChatAssistantTurn, UITurn } from '../types'

describe('a turn keeps its key', () => {
  it('from the send through the run into the history', async () => {
    const { transcript, stored, startRun, changeRun, endRun } = openTranscript()
    transcript.appendToView(
      transcript.createOptimisticUserTurn('Hi', [], 'call'),
      transcript.createOptimisticAssistantTurn('call'),
    )
    // Taken before the run starts, so these are the keys that the send made up itself.
    const shown = keys(transcript.messages)
    const expectSameKeys = () => expect(keys(transcript.messages)).toEqual(shown)

    transcript.bindRuntimeTurn('call', 'turn', 'run', 1)
    startRun({ invocation_id: 'call', request_user_turn: userTurn('turn', { text: 'Hi' }) })
    changeRun(written('Hello'))
    expectSameKeys()

    // The records carry the turn id that was bound above, which is how they find the turns on
    // screen. The second text is new, to show that the content comes from the history while the
    // key stays.
    stored.push(
      asked('u1', 'turn', 1, { text: 'Hi' }),
      replied('a1', 'turn', 1, [text(0, 'Hello'), text(1, 'there')]),
    )
    endRun()
    await transcript.refreshCurrentSession()
    expectSameKeys()
    expect(lines(transcript.messages)).toEqual([`${shown[0]}: Hi`, `${shown[1]}> Hello | there`])

    // By now the turns are settled, so this refresh matches them by the server's ids instead of
    // the turn id. Those ids must therefore survive beside the local keys.
    await transcript.refreshCurrentSession()
    expectSameKeys()
    expect(transcript.messages.map(messageIdentityId)).toEqual(['u1', 'a1'])
  })

  it('when one turn id stands for several replies, in their order', () => {
    const { transcript } = openTranscript()
    const replies = ['first', 'second'].map((invocation) => {
      const turn = transcript.createOptimisticAssistantTurn(invocation)
      turn.turnId = 'turn'
      return turn
    })
    transcript.appendToView(...replies)
    // Both records share turn id and role, so the waiting replies are handed out in order: 'a1'
    // gets the key of the first, 'a2' that of the second.
    transcript.replaceMessages([replied('a1', 'turn', 1), replied('a2', 'turn', 1)])
    expect(keys(transcript.messages)).toEqual(keys(replies))
  })
})

it('a refetch draws only what changed', () => {
  const { transcript } = openTranscript()
  const page = (answer: string): UITurn[] => [
    ...exchanges(1, 2),
    asked('u3', 'turn3', 3),
    replied('a3', 'turn3', 3, [tool(0, { input: { command: 'ls' } }), text(1, answer)]),
  ]
  transcript.replaceMessages(page('old'))
  // Copies the array but not the turns, so that the objects can be compared after the second page.
  const before = [...transcript.messages]
  const [toolBefore] = (before.at(-1) as ChatAssistantTurn).messages

  transcript.replaceMessages(page('new'))
  // Five of the six turns have equal content and must be the very same objects as before.
  expect(transcript.messages.slice(0, -1).every((turn, index) => turn === before[index])).toBe(true)
  const after = transcript.messages.at(-1) as ChatAssistantTurn
  // Inside the turn that did change, the untouched tool call is still the old object; only the
  // text is replaced.
  expect(after.messages[0]).toBe(toolBefore)
  expect(after.messages[1]).toEqual(text(1, 'new'))
})

describe('a page that arrives while a run writes', () => {
  // Leaves five turns: a stored exchange, the question and half-written reply of a run at position
  // 2, and a question that has no position yet.
  function running() {
    const opened = openTranscript()
    opened.transcript.replaceMessages(exchanges(1, 1))
    opened.startRun({ turn_id: 'turn2', turn_position: 2, request_user_turn: userTurn('turn2') })
    opened.changeRun(written('half'))
    opened.transcript.appendToView(opened.transcript.createOptimisticUserTurn('not sent yet'))
    return opened
  }

  it('leaves its turns in their places', () => {
    const { transcript } = running()
    const [, , question, reply, unsent] = keys(transcript.messages)
    // The page lacks the run's turns. Their position 2 puts them before 'u3' at position 3, while
    // the unsent question, without a position, goes to the end.
    transcript.replaceMessages([...exchanges(1, 1), asked('u3', 'turn3', 3)])
    expect(keys(transcript.messages)).toEqual(['u1', 'a1', question, reply, 'u3', unsent])
  })

  it('shows them once when it has them', () => {
    const { transcript } = running()
    const before = keys(transcript.messages)
    // Now the page has the run's turns itself, so the live copies are not kept beside them, and
    // the stored text replaces the half-written one under the same key.
    transcript.replaceMessages(exchanges(1, 2))
    expect(keys(transcript.messages)).toEqual(before)
    expect(lines(transcript.messages)[3]).toContain('answer turn2')
  })

  it('goes without what nobody waits for any more', () => {
    // Stands in for the sends of this window: of the two turns below, a send waits for just one.
    const { transcript } = openTranscript({ isSendPending: (id) => id === 'pending' })
    for (const id of ['pending', 'over']) {
      transcript.appendToView(transcript.createOptimisticUserTurn(id, undefined, id))
    }
    transcript.replaceMessages(exchanges(1, 1))
    expect(lines(transcript.messages).at(-1)).toMatch(/pending$/)
    expect(transcript.messages).toHaveLength(3)
  })

  it('takes everything away when the view starts over', () => {
    const { transcript } = running()
    transcript.replaceMessages(exchanges(1, 1), { preserveLive: false })
    expect(keys(transcript.messages)).toEqual(['u1', 'a1'])
  })
})

describe('a page that is added', () => {
  it('keeps what it lacks, in order', () => {
    const { transcript } = openTranscript()
    transcript.replaceMessages(exchanges(3, 4))
    // The page's copy of 'u3' wins over the shown one, and 'a3' stays although the page lacks it.
    // The older exchange is sorted to the front.
    transcript.mergeMessages([...exchanges(1, 1), asked('u3', 'turn3', 3, { text: 'edited' })])
    expect(lines(transcript.messages)).toEqual([
      'u1: question turn1',
      'a1> answer turn1',
      'u3: edited',
      'a3> answer turn3',
      'u4: question turn4',
      'a4> answer turn4',
    ])
  })
})

describe('the newest page', () => {
  // The page's first turn decides. With 2, 3, 5 it is found on screen, so exchange 1 before it
  // stays, while 4 lies behind that point and goes. With 8, 9 it isn't found, so nothing earlier
  // stays.
  it.each([
    ['keeps what comes before it, but not what another window replaced', [2, 3, 5], [1, 2, 3, 5]],
    ['leaves no gap: what it does not join on to can be read again', [8, 9], [8, 9]],
  ])('%s', (_, page, expected) => {
    const { transcript } = openTranscript()
    const stored = (positions: number[]) => positions.flatMap((position) => exchanges(position, position))
    transcript.replaceMessages(exchanges(1, 4))
    transcript.replaceMessages(stored(page))
    expect(keys(transcript.messages)).toEqual(stored(expected).map(({ id }) => id))
  })

  it('shows no turn twice that stood before it', () => {
    const { transcript } = openTranscript()
    const [question, answer, report] = exchanges(1, 2)
    transcript.replaceMessages([report!, question!, answer!])
    // The page starts with 'u1', which stands second on screen. 'u2' stands before it and would be
    // kept as an earlier turn, but the page contains it too.
    transcript.replaceMessages([question!, answer!, report!])
    expect(keys(transcript.messages)).toEqual(['u1', 'a1', 'u2'])
  })
})

it('keeps what only the live run told of an error', () => {
  const { transcript } = openTranscript()
  const failed = (fields: object) => [
    replied('a1', 'turn', 1, [{ id: 0, type: 'error', code: 'gone', ...fields }]),
  ]
  transcript.replaceMessages(failed({ content: 'It left.', request_id: 'request' }))
  // The second record of the same error has neither text nor request id, so both must be carried
  // over from the shown block.
  transcript.replaceMessages(failed({}))
  expect(transcript.messages[0]).toMatchObject({ messages: [{ content: 'It left.', request_id: 'request' }] })
})

describe('background tasks', () => {
  const minute = (time: number) => `2024-01-02T03:${String(time).padStart(2, '0')}:00.000Z`
  const event = (id: string, time: number, fields: object = {}): UITurn => ({
    id,
    turn_id: 'turn1',
    turn_position: 1,
    role: 'system',
    timestamp: minute(time),
    background_task: { task_id: 'task', ...fields },
  })
  // The two chunks in the order of their times give the output 'ab' that the tool call is expected
  // to show.
  const started = event('s1', 1, { event: 'started', chunk: 'a' })
  const ended = event('s2', 9, { event: 'completed', chunk: 'b' })
  const call = replied('a1', 'turn1', 1, [
    tool(0, { background_task: { task_id: 'task', status: 'running' } }),
  ])
  const toolOf = (turns: readonly unknown[]) => (turns[0] as ChatAssistantTurn).messages[0]

  it('show in every row and tool call how they stand', () => {
    const { transcript } = openTranscript()
    // The tool call says 'running' and the first row 'started', yet both must show the end that
    // the last row reports.
    transcript.replaceMessages([call, started, ended])
    expect(lines(transcript.messages).slice(1)).toEqual(['s1: completed', 's2: completed'])
    expect(toolOf(transcript.messages)).toMatchObject({ done: true, backgroundTask: { outputTail: 'ab' } })
  })

  it('reach a tool call that an added page does not contain', () => {
    const { transcript } = openTranscript()
    transcript.replaceMessages([call, started])
    expect(toolOf(transcript.messages)).toMatchObject({ done: false })
    // This page holds just the final event, so the update has to go through all shown turns, not
    // only those of the page.
    transcript.mergeMessages([ended])
    expect(toolOf(transcript.messages)).toMatchObject({ done: true })
  })

  it('that are over do not run again when their beginning is read', () => {
    const { transcript } = openTranscript()
    transcript.replaceMessages([ended])
    // The end was read first. Neither the older event nor the call's own 'running' may undo it.
    transcript.mergeMessages([call, started])
    expect(lines(transcript.messages).slice(1)).toEqual(['s1: completed', 's2: completed'])
    expect(toolOf(transcript.messages)).toMatchObject({ done: true, running: false })
  })

  it('without a record are over, under a key of their own', () => {
    const { transcript } = openTranscript()
    transcript.replaceMessages([{ role: 'system' }])
    expect(lines(transcript.messages)[0]).toMatch(/^system-\d+-\d+: completed$/)
  })
})

it('reads the fields of each kind of turn, and leaves out what a record does not say', () => {
  // The records have no timestamp, so the current time is filled in; a fixed clock makes it
  // predictable.
  vi.useFakeTimers({ now: Date.UTC(2025, 0, 1) })
  const { transcript } = openTranscript()
  const [question, reply] = transcript.normalizeTurns([
    {
      id: 7,
      turn_id: ' turn ',
      role: 'user',
      platform: 'telegram',
      sender_display_name: ' Ann ',
      text: '/weather today',
      skill_activation: { skills: [{ name: 'weather' }] },
    },
    { role: 'assistant', messages: [tool(0, { tool_call_id: 'call', output: 'ok', running: false })] },
  ])
  // Apart from undefined values, toEqual accepts no further fields, so this also checks that
  // nothing is added that the record doesn't say. The number 7 becomes a string, spaces are
  // trimmed, and the skill's command is cut from the text.
  expect(question).toEqual({
    id: '7',
    turnId: 'turn',
    role: 'user',
    timestamp: '2025-01-01T00:00:00.000Z',
    platform: 'telegram',
    senderDisplayName: 'Ann',
    text: 'today',
    userMessageKind: 'skill_activation',
    skillActivation: { skills: [{ name: 'weather' }] },
    attachments: [],
    isSelf: false,
    streaming: false,
    settled: true,
  })
  expect(reply).toMatchObject({
    messages: [{ toolCallId: 'call', toolName: 'exec', result: 'ok', done: true, running: false }],
  })
  vi.useRealTimers()
})
