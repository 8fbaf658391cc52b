import { beforeEach, expect, it } from 'vitest'
import { listGroups } from '@/workbench'
import { createTestChat, createTestWorkbench, freshWindow } from './workspace-tabs.fixtures'

beforeEach(() => {
  freshWindow()
})

function open(permissions = ['manage']) {
  const world = createTestChat({ mira: permissions })
  const store = createTestWorkbench(world)
  const groups = () => listGroups(store.workbench.root)
  return { ...world, store, groups, home: store.activeGroupId! }
}

it('moves the tab of a file that is open, and keeps it open', () => {
  const { store, groups, home } = open()
  store.openSessionChatPinned({ sessionId: 'plan' })
  store.openFile('/data/a.md')
  store.dropExternalItem({ kind: 'file', filePath: ' /data/a.md ' }, home, 'left')
  expect(groups()[0]).toMatchObject({ tabIds: ['file:/data/a.md'], previewTabId: null })
  expect(groups()[1]!.tabIds).not.toContain('file:/data/a.md')
  expect(store.activeId).toBe('file:/data/a.md')
})

it('opens a dropped session in the gap, and only once', () => {
  const { store, chat, groups, home } = open()
  store.openFilePinned('/data/a.md')
  store.dropExternalItem({ kind: 'session', sessionId: 'plan', title: 'Plan' }, home, 'center', 0)
  const [tabId] = groups()[0]!.tabIds
  expect(store.workbench.tabs[tabId!]?.target).toMatchObject({ sessionId: 'plan', fallbackTitle: 'Plan' })
  expect(chat.sessionId).toBe('plan')

  store.dropExternalItem({ kind: 'session', sessionId: 'plan' }, home, 'bottom')
  expect(groups()[1]).toMatchObject({ tabIds: [tabId], previewTabId: null })
})

it('opens neither a deleted session nor a file that may not be read', async () => {
  const { store, signal, home } = open(['chat'])
  await signal('deletedSession', { id: 'gone', botId: 'mira' })
  const before = store.workbench
  store.dropExternalItem({ kind: 'session', sessionId: 'gone' }, home, 'right')
  store.dropExternalItem({ kind: 'file', filePath: '/data/a.md' }, home, 'right')
  expect(store.workbench).toBe(before)
})
