/*
 * Checks the window state store against real files in a temporary folder: which size it offers for
 * usable, odd and damaged contents, and what a write leaves on disk. Each case builds its own
 * store through saved, since a store keeps what it first read.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { fakeWindow } from '../platform/platform.fixtures'
import { CHAT_DEFAULTS, createWindowStates } from './window-state'
import { temporaryFolder } from '../temporary-folder.fixtures'

const SCREEN = { width: 1920, height: 1080 }

function saved(text?: string) {
  const path = join(temporaryFolder(), 'window-state.json')
  if (text !== undefined) writeFileSync(path, text)
  return { path, states: createWindowStates(path) }
}

// With no usable number, the default of 1280 by 800 goes through the same limits. On a work area
// of 800 by 500 it ends at 960 by 600, because the minimum outranks the screen.
it.each([
  [undefined, SCREEN, [1280, 800]],
  ['{"chat":{"width":1400.4,"height":900}}', SCREEN, [1400, 900]],
  ['{"chat":{"width":5000,"height":100}}', SCREEN, [1920, 600]],
  ['{"chat":{"width":"wide"}}', { width: 800, height: 500 }, [960, 600]],
  ['{"chat":null}', SCREEN, [1280, 800]],
  ['null', SCREEN, [1280, 800]],
])('opens %s on %j at %j', (text, workArea, [width, height]) => {
  expect(saved(text).states.rememberedWindowOptions(CHAT_DEFAULTS, workArea)).toMatchObject({ width, height })
})

it('starts from the usual size when the file is damaged, and says so', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { states } = saved('{')
  expect(states.rememberedWindowOptions(CHAT_DEFAULTS, SCREEN)).toMatchObject({ width: 1280 })
  expect(error).toHaveBeenCalledWith('failed to read desktop window state', expect.any(SyntaxError))
})

it('remembers a maximised window, and leaves what else the file holds', () => {
  const { path, states } = saved('{"other":1}')
  states.writeWindowState({ width: 1000, height: 700, maximized: true })
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    other: 1,
    chat: { width: 1000, height: 700, maximized: true },
  })
  expect(statSync(path).mode & 0o777).toBe(0o600)

  const { window, calls } = fakeWindow()
  // A second store on the same path starts with an empty cache, so the flag has to come from the
  // file.
  createWindowStates(path).restoreWindowMaximized(window)
  expect(calls).toEqual(['maximize'])
})
