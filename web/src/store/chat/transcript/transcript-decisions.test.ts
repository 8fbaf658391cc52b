/*
 * Checks how a decision on an approval or a question reaches the tool calls on screen and how it
 * is taken back. The setup puts three calls into a transcript, two of which ask under the same id,
 * so a test sees both what changes and what must stay. A test that takes a decision back makes its
 * snapshot before it marks. The table at the end checks the projection of submitted answers by
 * itself, without a transcript.
 */
import { describe, expect, it } from 'vitest'
import { tool } from '../chat.fixtures'
import { projectSubmittedAnswers } from './transcript-decisions'
import { openTranscript, replied } from './transcript.fixtures'
import type { ChatAssistantTurn, OutgoingAnswer, ToolCallBlock, UserInputState } from '../types'

const question: UserInputState = {
  user_input_id: 'ask',
  status: 'pending',
  can_respond: true,
  questions: [
    {
      id: 'colour',
      text: 'Which colour?',
      kind: 'multi_select',
      options: [
        { id: 'r', label: 'Red' },
        { id: 'o', label: 'Other', label_key: 'chat.other' },
      ],
    },
  ],
}
const approval = { approval_id: 'ask', status: 'pending', can_approve: true }

/** Two calls that wait for the same decision, and one that waits for another. */
function waiting(fields: Partial<ToolCallBlock>, other: Partial<ToolCallBlock>) {
  const { transcript } = openTranscript()
  // In the order of tools(), index 0 is call 'a', 1 the other call and 2 call 'b', which sits in a
  // turn of its own. The indexes in the tests rely on this.
  transcript.replaceMessages([
    replied('a1', 'turn1', 1, [tool(0, { tool_call_id: 'a', ...fields }), tool(1, other)]),
    replied('a2', 'turn2', 2, [tool(0, { tool_call_id: 'b', ...fields })]),
  ])
  // Has to be a function: a mark puts new block objects in place of the old ones, so a list read
  // earlier keeps the old state.
  const tools = () =>
    transcript.messages.flatMap((turn) => (turn as ChatAssistantTurn).messages) as ToolCallBlock[]
  return { transcript, tools }
}

describe('an approval', () => {
  const open = () => waiting({ approval }, { approval: { ...approval, approval_id: 'other' } })

  it('shows the decision wherever it is asked, and can be taken back', () => {
    const { transcript, tools } = open()
    const before = tools()
    // The spaces are trimmed before the ids are compared.
    const snapshots = transcript.snapshotToolApprovalStates(' ask ')
    transcript.markToolApprovalDecision('ask', 'approved')
    expect(tools().map((block) => [block.approval?.status, block.approval?.can_approve])).toEqual([
      ['approved', false],
      ['pending', true],
      ['approved', false],
    ])
    transcript.restoreToolApprovalStates(snapshots)
    expect(tools()).toEqual(before)
  })

  it('that is marked already is not drawn again', () => {
    const { transcript, tools } = open()
    transcript.markToolApprovalDecision('ask', 'approved')
    const marked = tools()
    transcript.markToolApprovalDecision('ask', 'approved')
    // Compares the objects themselves, since equal copies would still be drawn again.
    expect(tools().every((block, index) => block === marked[index])).toBe(true)
  })
})

describe('a question', () => {
  it('shows the answers, and can be taken back with all its options', () => {
    const { transcript, tools } = waiting({ user_input: question }, {})
    const snapshots = transcript.snapshotUserInputStates('ask')
    const answers = [{ question_id: 'colour', option_ids: ['r'] }]
    transcript.markUserInputDecision('ask', 'submitted', answers)
    // The raw user_input must stay as it came; the decision goes into userInput.
    expect(tools()[2]).toMatchObject({
      userInput: { status: 'submitted', can_respond: false, answers: [{ selected: [{ label: 'Red' }] }] },
      user_input: question,
    })
    transcript.markUserInputDecision('ask', 'expired')
    expect(tools()[0]!.userInput).not.toHaveProperty('answers')
    transcript.restoreUserInputStates(snapshots)
    expect(tools()[0]!.userInput).toEqual(question)
  })
})

// A blank question id drops the answer, and an unknown one serves as the question's text. Of the
// option ids, the blank one goes, 'x' has no option and becomes its own label, and the order
// stays.
it.each<[OutgoingAnswer, object[]]>([
  [{ question_id: ' ', text: 'lost' }, []],
  [{ question_id: 'why', text: ' so ' }, [{ question_id: 'why', question: 'why', text: 'so' }]],
  [
    { question_id: ' colour ', option_ids: ['r', ' ', 'x', 'o'], custom_text: ' ' },
    [
      {
        question_id: 'colour',
        question: 'Which colour?',
        selected: [
          { id: 'r', label: 'Red' },
          { id: 'x', label: 'x' },
          { id: 'o', label: 'Other', label_key: 'chat.other' },
        ],
      },
    ],
  ],
  [
    { question_id: 'colour', skipped: true },
    [{ question_id: 'colour', question: 'Which colour?', skipped: true }],
  ],
])('the answer %j is shown as %j', (answer, expected) => {
  expect(projectSubmittedAnswers(question, [answer])).toEqual(expected)
})
