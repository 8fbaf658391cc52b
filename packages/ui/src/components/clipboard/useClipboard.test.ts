import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { copyWithExecCommand, useClipboard } from './useClipboard'

const command = vi.fn<(name: string) => boolean>()

beforeEach(() => {
  command.mockReset().mockReturnValue(true)
  Object.defineProperty(document, 'execCommand', { value: command, configurable: true })
  document.body.innerHTML =
    '<button id="page">Copy</button><div role="dialog"><p><button id="in"></button></p></div>'
})
afterEach(() => vi.unstubAllGlobals())

it('reports a refused write as false and leaves the old command alone', async () => {
  const writeText = vi.fn(() => Promise.reject(new Error('not allowed')))
  vi.stubGlobal('navigator', { clipboard: { writeText } })
  expect(await useClipboard().copyText('abc')).toBe(false)
  expect(writeText).toHaveBeenCalledWith('abc')
  expect(command).not.toHaveBeenCalled()
})

it('is unsupported where neither way exists', async () => {
  vi.stubGlobal('navigator', {})
  expect(useClipboard().isSupported).toBe(true)
  Object.defineProperty(document, 'execCommand', { value: undefined, configurable: true })
  const { isSupported, copyText } = useClipboard()
  expect(isSupported).toBe(false)
  expect(await copyText('abc')).toBe(false)
})

it.each([
  ['page', 'body'],
  ['in', '[role=dialog]'],
])('copies from a field beside the focus (%s), and gives the focus back', (id, home) => {
  const button = document.getElementById(id)!
  button.focus()
  let copied = ''
  command.mockImplementation(() => {
    const field = document.activeElement as HTMLTextAreaElement
    expect(field.parentElement).toBe(document.querySelector(home))
    copied = field.value.slice(field.selectionStart, field.selectionEnd)
    return true
  })
  expect(copyWithExecCommand(document, 'first\nsecond')).toBe(true)
  expect(copied).toBe('first\nsecond')
  expect(document.activeElement).toBe(button)
  expect(document.querySelector('textarea')).toBeNull()
})

it('cleans up when the command throws', () => {
  document.getElementById('in')!.focus()
  command.mockImplementation(() => {
    throw new Error('denied')
  })
  expect(copyWithExecCommand(document, 'abc')).toBe(false)
  expect(document.activeElement?.id).toBe('in')
  expect(document.querySelector('textarea')).toBeNull()
})
