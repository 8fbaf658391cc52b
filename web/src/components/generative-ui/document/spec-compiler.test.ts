/*
 * The cases feed widget text to the compiler and check both what it returns and what its store
 * then holds. A case that hands in its text once goes through a helper that reads it as finished,
 * while those that watch a text grow or change call update repeatedly on one compiler. In these
 * the order of calls matters, since the compiler goes on from what it has read. The table at the
 * top tests the line parser by itself.
 */
import { describe, expect, it } from 'vitest'
import { add, element, line, stackOf } from '../spec.fixtures'
import { createSafeStateStore } from '../state/safe-state-store'
import { IncrementalSpecCompiler } from './spec-compiler'
import { parseCompletedSpecLine } from './spec-patch'

function setUp() {
  const store = createSafeStateStore()
  return { store, compiler: new IncrementalSpecCompiler(store) }
}
/**
 * The update stands before getSnapshot in the object, so the state is taken after the lines have
 * seeded it. As the text counts as finished, its last line is read without a line break.
 */
function compile(...lines: string[]) {
  const { store, compiler } = setUp()
  return { ...compiler.update(lines.join('\n'), false), state: store.getSnapshot() }
}

// Up to three missing closers are added: the first row lacks "]}}" and is read, the third lacks
// "}]}}" and is refused. The brace and the escaped quote inside the first row's string must not be
// counted. After "[1," the closers fit, but the comma still makes the JSON invalid.
it.each([
  ['{"op":"add","path":"/a","value":{"b":["}\\""', true],
  ['{"op":"add","path":"/a~1b","value":1}', true],
  ['{"op":"add","path":"/a","value":{"b":[{"c":1', false],
  ['{"op":"add","path":"/a","value":"cut', false],
  ['{"op":"add","path":"/a","value":[1}', false],
  ['{"op":"add","path":"/a","value":[1,', false],
  ['{"op":"move","path":"/a"}', false],
  ['{"op":"add","path":"a","value":1}', false],
  ['{"op":"add","path":"/a/constructor/b","value":1}', false],
  ['// {"op":"add","path":"/a","value":1}', false],
])('reads or refuses the line %s', (text, isRead) => {
  expect(parseCompletedSpecLine(text) !== undefined).toBe(isRead)
})

describe('a text that arrives', () => {
  // The list goes from [1, 2] to [0, 1, 2], then [0, 2], then [0, 2, 9]. The text of "a" comes
  // before its type, so it must be kept while the element is not yet usable.
  const text = stackOf(
    ['a'],
    add('/state', { list: [1, 2], plan: { seats: 3 } }),
    line('replace', '/elements/a/props/text', 'early'),
    add('/elements/a/type', 'Text'),
    add('/state/list/0', 0),
    line('remove', '/state/list/1'),
    add('/state/list/-', 9),
    element('b', 'Badge', { label: 'x' }),
    add('/elements/root/children/0', 'b'),
  ).trim()

  it.each([true, false])('ends like the whole text, letter by letter (streaming: %s)', (streaming) => {
    const { store, compiler } = setUp()
    // Without streaming, each prefix counts as finished, so a cut line may be completed and
    // applied too early. The compiler must then start over when the line grows.
    for (let end = 0; end <= text.length; end++) compiler.update(text.slice(0, end), streaming)
    const streamed = { ...compiler.update(text, false), state: store.getSnapshot() }
    expect(streamed).toEqual(compile(text))
    expect(streamed.state).toEqual({ list: [0, 2, 9], plan: { seats: 3 } })
    expect(streamed.spec?.elements).toMatchObject({
      root: { children: ['b', 'a'] },
      a: { props: { text: 'early' } },
    })
  })

  it('gives the same snapshot until a line is whole', () => {
    const { compiler } = setUp()
    const first = compiler.update(stackOf([]), true)
    // The note is a whole line but gives no patch, and the line after it has no break yet. Hence
    // toBe: the very same object must come back.
    expect(compiler.update(`${stackOf([])}// note\n{"op":"add"`, true)).toBe(first)
  })

  it('finds a root only at its end, and only if there is one', () => {
    const { compiler } = setUp()
    const one = `${element('a', 'Text')}\n`
    expect(compiler.update(one, true).hasRenderableRoot).toBe(false)
    expect(compiler.update(one, false).spec?.root).toBe('a')
    expect(compile(one, element('b', 'Text')).hasRenderableRoot).toBe(false)
  })

  it('keeps what the user has set, also when the text is replaced', () => {
    const { store, compiler } = setUp()
    compiler.update(add('/state', { x: 1, y: { z: 2 }, list: [{ a: 1 }] }), false)
    store.set('/y', { z: 5 })
    store.set('/list/0/a', 7)
    const lines = [add('/state/y/z', 3), add('/state', { x: 4, y: 0 }), add('/state/list/0', {})]
    // This text doesn't begin with the first one, so the compiler starts over on the same store.
    // The user's 5 and 7 outlast the new values, while x, which the user left alone, becomes 4.
    compiler.update(lines.join('\n'), false)
    expect(store.getSnapshot()).toEqual({ x: 4, y: { z: 5 }, list: [{ a: 7 }] })
  })
})

describe('a hostile text', () => {
  it('cannot make a huge list or reach a prototype', () => {
    const { spec, state, patchCount } = compile(
      stackOf([]),
      line('replace', '/elements/root/children/4000000000', 'a'),
      add('/state/list/4000000000/a', 1),
      add('/state', { byId: { 4000000000: 1 } }),
      add('/elements/__proto__/polluted', 1),
      '{"op":"add","path":"/elements/toString","value":{"type":"Text","props":{"__proto__":{"polluted":1}}}}',
    )
    // The two list positions and the __proto__ path are refused. The same big number is fine as a
    // key inside an object value, and the last line counts, too, without its __proto__ entry.
    expect(patchCount).toBe(4)
    expect(state).toEqual({ byId: { 4000000000: 1 } })
    expect(Object.keys(spec!.elements)).toEqual(['root', 'toString'])
    expect(JSON.stringify(spec)).not.toContain('polluted')
    expect({}).not.toHaveProperty('polluted')
  })

  it('loses its cycles, its unknown elements and what lies too deep', () => {
    // The root has depth 0 and n0 depth 1, so n23 stands at the limit of 24 and loses its
    // children.
    const chain = Array.from({ length: 30 }, (_, n) =>
      element(`n${n}`, 'Stack', {}, { children: [`n${n + 1}`] }),
    )
    const cycle = element('a', 'Card', {}, { children: ['a', 'picture'], slots: { footer: ['root'] } })
    const { elements } = compile(
      stackOf(['a', 'n0', 'valueOf'], cycle, element('picture', 'Image'), ...chain),
    ).spec!
    expect(elements).toMatchObject({
      root: { children: ['a', 'n0'] },
      a: { children: [], slots: { footer: [] } },
      n22: { children: ['n23'] },
      n23: { children: [] },
    })
  })

  it('does one thing outside the widget for a press, and none for anything else', () => {
    const actions = ['sendPrompt', 'openUrl', 'setState', 'copyText'].map((action) => ({
      action,
      confirm: {},
    }))
    const on = { press: actions, change: actions[0] }
    const { elements } = compile(element('a', 'Button', {}, { on }), element('b', 'Slider', {}, { on })).spec!
    // The first action with an outside effect wins and setState stays beside it. The confirm entry
    // is dropped, and so is the button's change event.
    expect(elements.a?.on).toEqual({ press: [{ action: 'sendPrompt' }, { action: 'setState' }] })
    expect(elements.b?.on).toEqual({ press: [{ action: 'setState' }] })
  })
})
