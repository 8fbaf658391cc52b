/*
 * Opens the folder menu against prepared server answers and checks its branch rows: when they can
 * be clicked, which requests a click causes and what a failed read shows. The rows appear only
 * after an answer, so the checks poll.
 */
import { expect, it } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import ComposerFolderMenu from './composer-folder-menu.vue'

const BRANCH = '/bots/b/workdirs/w/git-branch'
const project = { id: 'w', name: 'Harbour', target_kind: 'native' }
const state = { branch: 'main', branches: ['main', 'next'] }
/**
 * Looks through the whole document, because the menu need not be rendered inside the mounted
 * wrapper.
 */
const row = (text: string) =>
  [...document.querySelectorAll<HTMLElement>('[role^=menuitem]')].find(
    (each) => each.textContent.trim() === text,
  )

async function open(given: object, answers: Answers) {
  const flags = { editable: false, locked: false, visible: true, streaming: false, pickable: false }
  const props = {
    ...flags,
    botId: 'b',
    project,
    projects: [],
    canExecute: true,
    gitBranches: true,
    lockedFolder: true,
    folderName: '',
  }
  // The given props come last, so a case can override any default.
  const mounted = await mountWithAnswers(ComposerFolderMenu, { ...props, ...given }, answers)
  await mounted.wrapper.get('button').trigger('keydown', { key: 'Enter' })
  return mounted
}

it.each([
  [{}, state, null],
  [{ canExecute: false }, state, 'true'],
  [{ project: { ...project, target_kind: 'remote' } }, state, 'true'],
  [{}, { ...state, busy: true }, 'true'],
])('lets the branch be switched or not, case %#', async (given, answer, disabled) => {
  await open(given, { [`GET ${BRANCH}`]: answer })
  // Null means that the row exists without the attribute and is therefore enabled. A missing row
  // gives undefined, which keeps the poll waiting.
  await expect.poll(() => row('next')?.getAttribute('aria-disabled')).toBe(disabled)
})

it('sends one switch for two clicks, and reads the branches again though it failed', async () => {
  const { calls } = await open({}, { [`GET ${BRANCH}`]: state, [`POST ${BRANCH}`]: 409 })
  await expect.poll(() => row('next')).toBeDefined()
  // Opening the menu has already read the branches, so only calls after this point count.
  const before = calls.length
  row('next')?.click()
  row('next')?.click()
  await expect.poll(() => calls.slice(before)).toEqual([`POST ${BRANCH}`, `GET ${BRANCH}`])
})

it('does not show a failed read as "no branches"', async () => {
  await open({}, { [`GET ${BRANCH}`]: 503 })
  await expect.poll(() => row('Failed to load')).toBeDefined()
})
