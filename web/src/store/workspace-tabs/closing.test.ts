/*
 * Checks what becomes of tabs, unsaved edits and half-typed messages when tabs close, files are
 * renamed or the bot changes. Each test starts from a new workbench and drives it through its
 * public calls. A close request takes saved tabs away at once and queues the edited ones, and each
 * decision then settles the head of that queue. Results are read mostly from a drawing of the
 * layout, in which a star marks the active tab, and from the record of edited files.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { draw } from '@/workbench/workbench.fixtures'
import { readInputDraft, saveInputDraft } from '../chat/input-drafts'
import { freshWorkbench, type TestChat, type TestWorkbench } from './workspace-tabs.fixtures'

let world: TestChat
let workbench: TestWorkbench

/** A chat and four files, the first and the third of them edited. */
beforeEach(() => {
  ;({ world, workbench } = freshWorkbench())
  for (const name of ['a', 'b', 'c', 'd']) workbench.openFilePinned(name)
  workbench.setFileDirty('file:a', true)
  workbench.setFileDirty('file:c', true)
})

afterEach(() => vi.unstubAllGlobals())

const shown = () => draw(workbench.workbench).replaceAll('file:', '')
/**
 * The handler just reports an outcome and leaves the edit mark alone, so a mark that disappears
 * afterwards went with its tab.
 */
const saves = (tabId: string, answer: boolean) => workbench.registerFileSaveHandler(tabId, async () => answer)

// Pinned `d` is left out of a group close, while `chat:1` and `b` go at once and the queue becomes
// `a`, `c`. Asking for `a` again must not queue it twice. Its failed save keeps the tab but still
// moves the queue on to `c`.
it('closes what is saved, and asks about the others one by one', async () => {
  workbench.pinTab('file:d')
  workbench.closeAllTabsInGroup(workbench.activeGroupId!)
  expect(shown()).toBe('d* a c')
  expect(workbench.pendingClose).toEqual({ panelId: 'file:a', title: 'a' })
  workbench.requestCloseTab('file:a')
  saves('file:a', false)
  await workbench.resolvePendingClose('save')
  expect(workbench.pendingClose?.panelId).toBe('file:c')
  saves('file:c', true)
  await workbench.resolvePendingClose('save')
  expect(workbench.pendingClose).toBeNull()
  expect(shown()).toBe('d* a')
  expect(Object.keys(workbench.fileDirty)).toEqual(['file:a'])
})

// With no save handler the save counts as failed: `a` comes to the front and leaves the queue. It
// must therefore be requested again before it can be discarded.
it('keeps a file whose pane is not there to save it, and shows why', async () => {
  workbench.requestCloseTab('file:a')
  await workbench.resolvePendingClose('save')
  expect(shown()).toContain('a* ')
  workbench.requestCloseTab('file:a')
  await workbench.resolvePendingClose('discard')
  expect(shown()).toBe('chat:1 b* c d')
})

it('ignores a save that ends after the person turned to another bot', async () => {
  let answer = (_isSaved: boolean) => {}
  workbench.registerFileSaveHandler('file:a', () => new Promise((resolve) => (answer = resolve)))
  workbench.requestCloseTab('file:a')
  const decision = workbench.resolvePendingClose('save')
  await world.selectBot('juno')
  // Tab ids come from paths, so the second bot gets a `file:a` too, and it also heads the close
  // queue. Comparing the bot from before the save with the current one is what tells them apart.
  // Without that, the late answer would close the wrong file.
  workbench.openFilePinned('a')
  workbench.setFileDirty('file:a', true, 'juno')
  workbench.requestCloseTab('file:a')
  answer(true)
  await decision
  expect(shown()).toBe('chat:1 a*')
})

it('brings unsaved edits back with their bot, until they are saved or dropped', async () => {
  const text = { content: 'new', originalContent: 'old', baseRevision: '1' }
  workbench.keepUnsavedText('mira', 'file:a', text)
  await world.selectBot('juno')
  // The mark names a bot that is no longer loaded, so it is ignored. The kept text still counts in
  // `hasUnsavedFiles`, although no file of the bot now shown is edited.
  workbench.setFileDirty('file:a', false, 'mira') // its pane goes
  expect(workbench).toMatchObject({ dirtyFileCount: 0, hasUnsavedFiles: true })
  await world.selectBot('mira')
  // `c` was marked as edited too, but no text was kept for it, so only `a` comes back as edited.
  expect(Object.keys(workbench.fileDirty)).toEqual(['file:a'])
  expect(workbench.unsavedText('mira', 'file:a')).toEqual(text)
  workbench.closeTab('file:a')
  expect(workbench.hasUnsavedFiles).toBe(false)
})

it('knows of unsaved files in another window, which a sign-out here would drop, too', async () => {
  let held: { name: string }[] = []
  const request = vi.fn(async (_name: string) => {})
  // The locks must be in place before the workbench is created anew, so that it works with them
  // from the start.
  vi.stubGlobal('navigator', { locks: { request, query: async () => ({ held }) } })
  ;({ workbench } = freshWorkbench())
  workbench.openFilePinned('a')
  workbench.setFileDirty('file:a', true)
  await nextTick()
  // Its own file is clean again, so a positive answer below can come only from a lock held under
  // another name.
  workbench.setFileDirty('file:a', false)
  const mark = request.mock.lastCall![0]
  async function answerWith(name: string) {
    held = [{ name }]
    window.dispatchEvent(new Event('focus'))
    await flushPromises()
    return workbench.hasUnsavedFilesAnywhere
  }
  expect(await answerWith(mark)).toBe(false)
  expect(await answerWith(`${mark}-other`)).toBe(true)
})

it('leads open files to their new path with their folder, and keeps place and edits', () => {
  const text = { content: 'new', originalContent: 'old', baseRevision: '1' }
  workbench.openFilePinned('/data/plans/tide.md')
  workbench.openPreview('/data/plans/tide.md')
  // This folder's name merely begins like the renamed one. A plain prefix match would move its
  // file as well, whereas the expected drawing changes just `/plans/`.
  workbench.openFilePinned('/data/plans 2/tide.md')
  workbench.activateTab('file:/data/plans/tide.md')
  workbench.keepUnsavedText('mira', 'file:/data/plans/tide.md', text)
  workbench.setFileDirty('file:/data/plans/tide.md', true)
  const before = draw(workbench.workbench)
  workbench.followRename('mira', '/data/plans', '/data/old')
  expect(draw(workbench.workbench)).toBe(before.replaceAll('/plans/', '/old/'))
  expect(workbench.unsavedText('mira', 'file:/data/old/tide.md')).toEqual(text)
  expect(Object.keys(workbench.fileDirty)).toEqual(['file:a', 'file:c', 'file:/data/old/tide.md'])
})

// Once `c` closes, the layout would be empty and is refilled with a new chat. Closing that one
// changes nothing, and its unchanged id shows that it was kept and not replaced by another.
it('leaves a bot its only new chat', () => {
  workbench.requestCloseTabs(['file:b', 'file:d', 'chat:1'])
  workbench.closeTab('file:a')
  workbench.closeTab('file:c')
  const [draft] = Object.keys(workbench.workbench.tabs)
  workbench.closeTab(draft!)
  workbench.closeAllTabsInGroup(workbench.activeGroupId!)
  expect(Object.keys(workbench.workbench.tabs)).toEqual([draft])
})

// Whether a closed tab was a new chat is read from the layout before the removal. `chat:1` has no
// session, so its text is cleared. `chat:2` shows `plans` and can be opened again, so its text
// remains.
it('drops the half-typed text of a new chat with its tab, and keeps that of another chat', () => {
  workbench.openSessionChatPinned({ sessionId: 'plans' })
  const type = (tabId: string, sessionId: string) =>
    saveInputDraft({ key: `mira:${tabId}`, botId: 'mira', sessionId }, { text: 'Half a thought' })
  type('chat:1', '')
  type('chat:2', 'plans')
  workbench.requestCloseTabs(['chat:1', 'chat:2'])
  expect(shown()).toBe('a b c d*')
  expect(['mira:chat:1', 'mira:chat:2'].map((key) => readInputDraft(key).text)).toEqual([
    '',
    'Half a thought',
  ])
})

it('closes the tabs to the right, and the others', () => {
  const group = workbench.activeGroupId!
  // An unknown tab has index -1, and every tab would lie to the right of that. The call has to do
  // nothing.
  workbench.closeTabsToRight(group, 'gone')
  // Of `c` and `d`, only `d` goes, since `c` is edited and waits in the queue. In the same way,
  // closing the others below removes `chat:1` but leaves `a` and `c`.
  workbench.closeTabsToRight(group, 'file:b')
  expect(shown()).toBe('chat:1 a b c*')
  workbench.closeOtherTabs(group, 'file:b')
  expect(shown()).toBe('a b c*')
})

it('leaves unsaved edits at the old path when the new name is no text file', () => {
  const text = { content: 'new', originalContent: 'old', baseRevision: '1' }
  workbench.openFilePinned('/data/tide.md')
  workbench.keepUnsavedText('mira', 'file:/data/tide.md', text)
  workbench.setFileDirty('file:/data/tide.md', true)
  workbench.followRename('mira', '/data/tide.md', '/data/tide.bak')
  expect(workbench.unsavedText('mira', 'file:/data/tide.md')).toEqual(text)
  // The second rename starts from the same old path, which works because the text stayed there. A
  // name without an extension counts as text.
  workbench.followRename('mira', '/data/tide.md', '/data/README')
  expect(workbench.unsavedText('mira', 'file:/data/README')).toEqual(text)
})
