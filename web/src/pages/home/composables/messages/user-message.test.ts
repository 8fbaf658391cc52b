import { expect, it } from 'vitest'
import type { ChatUserTurn } from '@/store/chat/types'
import { runtimeGoalObjective } from '@/utils/runtime-goal'
import { activatedSkills, cleanUserText, userBubbleText } from './user-message'

const turn = (fields: Partial<ChatUserTurn>): ChatUserTurn => ({
  id: 'u',
  role: 'user',
  text: '',
  timestamp: '',
  streaming: false,
  attachments: [],
  isSelf: true,
  ...fields,
})

it('leaves out the lines that name attachments', () => {
  expect(cleanUserText('  [attachment:image] lock.png\nWhat is it?\n[attachment: no]')).toBe(
    'What is it?\n[attachment: no]',
  )
})

it.each([
  ['/goal  Make it\npass', 'codex', 'Make it\npass'],
  ['/goal resume', 'codex', null],
  ['/goal resume', 'claude-code', 'resume'],
  ['/goal Stop', 'claude-code', null],
  ['/goal', 'codex', null],
  ['/goals many', 'codex', null],
  ['/goal Make it pass', 'model', null],
])('finds the goal of %o for %s', (text, runtime, objective) => {
  expect(runtimeGoalObjective(text, runtime)).toBe(objective)
})

it('shows what a skill was asked, not the command that called it', () => {
  const skills = [{ name: 'tides', display_name: ' Tide tables ' }, { name: 'mail' }, {}]
  const said = (text: string, prompt?: string) =>
    userBubbleText(turn({ text, skillActivation: { skills, prompt } })).text
  expect(activatedSkills(turn({ skillActivation: { skills } }))).toEqual(['Tide tables', 'mail'])
  expect(said('/tides for Wismar', ' for Wismar ')).toBe('for Wismar')
  expect(said('/tides')).toBe('')
  expect(said('for Wismar')).toBe('for Wismar')
  expect(activatedSkills(turn({ userMessageKind: 'skill_activation' }))).toBeUndefined()
})
