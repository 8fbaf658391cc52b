import { expect, it, vi } from 'vitest'
import { usePinnedBots } from '@/composables/usePinnedBots'
import { followOtherWindows } from '@/lib/auth-session'

it('leaves what the next person has arranged alone when a window hears late of a sign-out', async () => {
  const leave = vi.fn()
  followOtherWindows(leave)
  usePinnedBots().togglePin('mira')
  localStorage.setItem('pinned-bot-ids', '["juno"]')
  new BroadcastChannel('tavro:person-forgotten').postMessage('logout')
  await vi.waitFor(() => expect(leave).toHaveBeenCalled())
  expect(localStorage.getItem('pinned-bot-ids')).toBe('["juno"]')
})
