import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createDisplayInput } from './display-input'
import { createDisplayKeyboard } from './display-keyboard'
import { createDisplayTextInput } from './display-text-input'
import { keysymForKey, keysyms } from './keysyms'
import type { DisplayInputMessage } from './types'

const RESET = '-Shift -Control -Alt -Meta -Backspace -Delete'

const nameOf = (keysym: number) =>
  Object.entries(keysyms).find(([, known]) => known === keysym)?.[0] ??
  String.fromCodePoint(keysym & 0xff_ffff)
const written = (message: DisplayInputMessage) =>
  message.type === 'key'
    ? (message.down ? '+' : '-') + nameOf(message.keysym)
    : `${message.x}:${message.button_mask}`

/** Plays "+Shift +a *a -a": keys go down, repeat and go up. Returns what the desktop got after the first releases. */
function play(mac: boolean, script: string) {
  const log: string[] = []
  const keyboard = createDisplayKeyboard({
    mac,
    active: () => true,
    send: (message) => log.push(written(message)),
    copy: () => log.push('copy'),
    pasteShortcut: (shift) => log.push(`paste:${shift}`),
  })
  const down = new Set<string>()
  for (const step of script.split(' ')) {
    if (step === 'release' || step === 'reset' || step === 'restoreModifiers') {
      keyboard[step]()
      continue
    }
    const key = step.slice(1)
    const type = step[0] === '-' ? 'keyup' : 'keydown'
    down[type === 'keyup' ? 'delete' : 'add'](key)
    const flags = {
      shiftKey: down.has('Shift'),
      ctrlKey: down.has('Control'),
      altKey: down.has('Alt'),
      metaKey: down.has('Meta'),
    }
    keyboard[type](
      new KeyboardEvent(type, { key, code: key.toUpperCase(), repeat: step[0] === '*', ...flags }),
    )
  }
  expect(log.slice(0, 6).join(' ')).toBe(RESET)
  return log.slice(6).join(' ')
}

describe('the keyboard', () => {
  it.each([
    ['+Shift +A -Shift -a', '+Shift +A -Shift -A'],
    ['+a *a *a -a', '+a -a'],
    ['+Backspace *Backspace -Backspace', '+Backspace -Backspace +Backspace -Backspace'],
    ['+Control +c -c -Control', '+Control copy +c -c -Control'],
    ['+Control +Shift +V restoreModifiers', '+Control +Shift paste:true +Control +Shift'],
    ['+F13 +CapsLock +constructor', ''],
    ['+Control +a release -a', `+Control +a -a -Control ${RESET} +Control`],
    ['+a reset -a', `+a ${RESET}`],
  ])('sends %s as %s', (script, sent) => expect(play(false, script)).toBe(sent))

  it.each([
    ['+Meta +a -Meta', '+Control +a -a -Control'],
    ['+Meta +c *c', 'copy +Control +c -c -Control'],
    ['+Meta +v', 'paste:false'],
    ['+Meta +Backspace', '+Shift +Home -Home -Shift +Backspace -Backspace'],
    ['+Meta +Shift +ArrowLeft', '+Shift +Home -Home'],
    ['+Meta +ArrowDown', '+Control +End -End -Control'],
    ['+Alt +Backspace -Alt', '+Control +Backspace -Backspace -Control'],
    ['+Alt +@ -@ -Alt', '+@ -@'],
    ['+Alt +Shift +\\ -\\ -Shift -Alt', '+Shift +\\ -\\ -Shift'],
    ['+Alt +Tab -Tab -Alt', '+Alt +Tab -Tab -Alt'],
    ['+k +Meta', '+k -k'],
    ['+Control +c', '+Control +c'],
    ['+Control +Shift +C', '+Control +Shift copy +C'],
  ])('on a Mac sends %s as %s', (script, sent) => expect(play(true, script)).toBe(sent))

  it('knows the keysyms of characters and function keys', () => {
    expect(['é', '😀', 'F5', 'Dead'].map(keysymForKey)).toEqual([0xe9, 0x0101_f600, 0xffc2, undefined])
  })
})

it('lets go of keys and buttons on cancel, and drops the rest of the drag', () => {
  const log: string[] = []
  const { input, cancel } = createDisplayInput((message) => log.push(written(message)))
  const point = (x: number, button_mask: number) => input({ type: 'pointer', x, y: 0, button_mask })
  input({ type: 'key', keysym: 0x61, down: true })
  input({ type: 'key', keysym: keysyms.Shift, down: true })
  point(1, 1)
  cancel()
  point(2, 1)
  point(3, 0)
  point(4, 1)
  expect(log.join(' ')).toBe('+a +Shift 1:1 -a -Shift 1:0 3:0 4:1')
})

describe('an input method', () => {
  beforeEach(() => vi.useFakeTimers())
  afterEach(() => vi.useRealTimers())

  function setUp() {
    const log: string[] = []
    const send = (message: DisplayInputMessage) =>
      message.type === 'key' && message.down && log.push(nameOf(message.keysym))
    const keyboard = createDisplayKeyboard({
      mac: false,
      active: () => true,
      send,
      copy() {},
      pasteShortcut() {},
    })
    return {
      log,
      text: createDisplayTextInput({ active: () => true, release: keyboard.release, text: keyboard.text }),
    }
  }
  const key = (name: string) => new KeyboardEvent('keydown', { key: name, code: 'KeyN' })

  it('keeps its keys, and its text is typed once', () => {
    const { log, text } = setUp()
    expect([text.keydown(key('Process')), text.keyup(key('n'))]).toEqual([true, true])
    text.start()
    expect(text.input('にほん', true)).toBe(false)
    text.end('日本')
    expect(text.input('日本', false)).toBe(true)
    expect(log).toEqual([])
    vi.advanceTimersByTime(50)
    expect(log).toEqual(['日', '本'])
  })

  it('has its text typed before the next plain key', () => {
    const { log, text } = setUp()
    text.input('a\r\nb\t', false)
    expect(text.keydown(key('n'))).toBe(false)
    expect(log).toEqual(['a', 'Enter', 'b', 'Tab'])
  })

  it('types nothing of a composition that was cancelled', () => {
    const { log, text } = setUp()
    text.start()
    text.cancel()
    text.end('に')
    text.input('にほ', false)
    vi.advanceTimersByTime(50)
    text.input('x', false)
    vi.advanceTimersByTime(50)
    expect(log).toEqual(['x'])
  })
})
