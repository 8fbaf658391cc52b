/*
 * Checks when opening or choosing a chat asks for the keyboard focus in its message input, and
 * when it must not. The tests put an element in focus, open a chat and read the pending request.
 * Waiting is measured in animation frames, which the tests advance by hand.
 */
import { nextTick } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { COARSE_POINTER_MEDIA } from '@/utils/environment'
import { freshWorkbench, type TestChat, type TestMedia, type TestWorkbench } from './workspace-tabs.fixtures'

let workbench: TestWorkbench
let media: TestMedia
let world: TestChat

beforeEach(async () => {
  // Faking animation frames alone leaves promises real, so `nextTick` can still be awaited.
  vi.useFakeTimers({ toFake: ['requestAnimationFrame'] })
  ;({ media, workbench, world } = freshWorkbench())
  await nextTick()
  // Cleared so that a test sees only the requests it causes itself.
  workbench.pendingChatInputFocus = null
})
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

/**
 * Returns the outermost element, not the focused one, so that a test can remove a whole menu or
 * dialog.
 */
function focusIn(html: string): HTMLElement {
  document.body.innerHTML = html
  document.body.querySelector<HTMLElement>('[tabindex], input')!.focus()
  return document.body.firstElementChild as HTMLElement
}

async function openSession() {
  workbench.openSessionChat({ sessionId: 'a' })
  await nextTick()
}

/**
 * The session takes over the preview tab of the first new chat, so the id stays `chat:1`.
 */
const request = { panelId: 'chat:1', botId: 'mira', sessionId: 'a' }
const frames = (count: number) => {
  for (let frame = 0; frame < count; frame++) vi.advanceTimersToNextFrame()
}

// A focused button does not hold the request back, but a visible input does. Once that input is
// reported as hidden, the split may move the focus to `chat:2`. A coarse pointer prevents the
// request even with nothing in focus.
it('follows a chat that was opened, unless the person writes elsewhere or touches the screen', async () => {
  focusIn('<button tabindex="0">')
  await openSession()
  expect(workbench.pendingChatInputFocus).toEqual(request)

  workbench.pendingChatInputFocus = null
  focusIn('<input>')
  await openSession()
  expect(workbench.pendingChatInputFocus).toBeNull()

  // The focus is still in the composer of a pane that was hidden.
  vi.spyOn(document.activeElement!, 'checkVisibility').mockReturnValue(false)
  workbench.splitGroup(workbench.activeGroupId!, 'right')
  await nextTick()
  expect(workbench.pendingChatInputFocus).toEqual({ ...request, panelId: 'chat:2' })

  workbench.pendingChatInputFocus = null
  document.body.replaceChildren()
  await media.set(COARSE_POINTER_MEDIA, true)
  await openSession()
  expect(workbench.pendingChatInputFocus).toBeNull()
})

// Opened pinned, the session gets its own tab, `chat:2`, so the chat asked for from there is
// `chat:3`.
it('follows a new chat that was asked for in the composer of another', async () => {
  workbench.openSessionChatPinned({ sessionId: 'a' })
  await nextTick()
  const asked = { botId: 'mira', viewId: workbench.activeId!, expectedSessionId: 'a', input: null }
  await world.signal('draftViewRequested', { ...asked, activate: true })
  expect(workbench.pendingChatInputFocus).toEqual({ panelId: 'chat:3', botId: 'mira', sessionId: null })
})

it('waits until the menu that opened the chat has gone', async () => {
  const menu = focusIn('<div role="menu"><span tabindex="0">')
  await openSession()
  frames(50)
  expect(workbench.pendingChatInputFocus).toBeNull()
  menu.remove()
  frames(8)
  expect(workbench.pendingChatInputFocus).toEqual(request)
})

// The wait has a limit. It is over after 130 frames, so removing the dialog later brings no
// request.
it('gives up on a dialog that stays', async () => {
  const dialog = focusIn('<div role="dialog"><span tabindex="0">')
  await openSession()
  frames(130)
  dialog.remove()
  frames(10)
  expect(workbench.pendingChatInputFocus).toBeNull()
})

// Nothing is awaited here: the request for the chat is set at once, and activating the terminal
// clears it at once.
it('is forgotten when another tab comes forward first', () => {
  workbench.openTerminal()
  workbench.requestChatInputFocus()
  expect(workbench.pendingChatInputFocus).toEqual({ ...request, sessionId: null })
  workbench.activateTab('terminal:1')
  expect(workbench.pendingChatInputFocus).toBeNull()
})
