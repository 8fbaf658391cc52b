import { expect, it } from 'vitest'
import { createKeyboardCommandRegistry } from '@/lib/keyboard-commands'
import {
  createTestChat,
  createTestWorkbench,
  stubMedia,
} from '@/store/workspace-tabs/workspace-tabs.fixtures'
import { draw } from '@/workbench/workbench.fixtures'
import { registerWorkbenchCommands } from './workbench-commands'

it('works in the workbench by keyboard', async () => {
  const media = stubMedia()
  const workbench = createTestWorkbench(createTestChat({ mira: ['workspace_exec'] }))
  const { register, dispatch } = createKeyboardCommandRegistry()
  const withdraw = registerWorkbenchCommands({ register }, workbench)

  dispatch('new-terminal')
  dispatch('split-workspace-below')
  dispatch('new-chat-session')
  dispatch('new-chat-session')
  expect(draw(workbench.workbench)).toBe('[chat:1 terminal:1* / terminal:2 chat:2*]')
  dispatch('next-workspace-tab')
  expect(workbench.activeId).toBe('terminal:2')

  workbench.toggleWorkbench()
  expect(dispatch('show-files')).toBe(true)
  expect(workbench).toMatchObject({ sidebarView: 'sessions', workbenchOpen: false })
  dispatch('show-schedule')
  expect(workbench).toMatchObject({ sidebarView: 'schedule', workbenchOpen: true })
  await media.setCompact(true)
  dispatch('show-zindra')
  expect(workbench).toMatchObject({ sidebarView: 'schedule', mobileNavOpen: false })

  withdraw()
  expect(dispatch('new-terminal')).toBe(false)
})
