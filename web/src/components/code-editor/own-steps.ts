import { type editor, Range } from 'monaco-editor/editor'
import { TextChange } from 'monaco-editor/editor/common/core/textChange.js'
import { countShared, type Edit, rebase } from './rebase-edits'
import { findChanges } from './text-changes'

/** A step of the widget's history. What it changes can be read and replaced while it is open. */
interface Step {
  open(): void
  close(): void
  _data: { changes: TextChange[]; beforeCursorState: null; afterCursorState: null }
}
type Steps = { actual: Step }[]
interface History {
  _past: Steps
  _future: Steps
}
interface WithHistory {
  _undoRedoService: { _editStacks: Map<string, History> }
}

export function toOperations(model: editor.ITextModel, edits: Edit[]) {
  return edits.map(({ at, gone, text }) => ({
    range: Range.fromPositions(model.getPositionAt(at), model.getPositionAt(at + gone.length)),
    text,
  }))
}

/** The edits that take a step back, or make it again. */
function editsOf({ actual }: Steps[number], isPast: boolean): Edit[] {
  actual.open()
  return actual._data.changes.map(({ oldPosition, oldText, newPosition, newText }) =>
    isPast
      ? { at: newPosition, gone: newText, text: oldText }
      : { at: oldPosition, gone: oldText, text: newText },
  )
}

/** How many of the last steps lead back from one text to another; 0 when they don't lead there. */
function countUndone(past: Steps, from: string, to: string) {
  for (const [index, step] of past.toReversed().entries()) {
    for (const { at, gone, text } of editsOf(step, true).toReversed())
      from = from.slice(0, at) + text + from.slice(at + gone.length)
    step.actual.close()
    if (from === to) return index + 1
  }
  return 0
}

const countLetters = (edits: Edit[]) =>
  edits.reduce((sum, { gone, text }) => sum + gone.length + text.length, 0)

/** How many letters the steps remove and bring back. */
function countOwn(past: Steps) {
  let count = 0
  for (const step of past) {
    count += countLetters(editsOf(step, true))
    step.actual.close()
  }
  return count
}

/** Remembers how the steps are now, and returns what makes them so again. */
function keep({ _past, _future }: History) {
  const kept = { _past: [..._past], _future: [..._future] }
  const steps = [..._past, ..._future].map((step) => {
    step.actual.close()
    return { step, data: step.actual._data }
  })
  return () => {
    for (const { step, data } of steps) step.actual._data = data
    return kept
  }
}

interface Version {
  text: string
  /** How many letters one's own steps change in it. */
  own: number
  restore: () => History
}

/** The texts before somebody else's last edits, and the one after them. */
const formerly = new WeakMap<editor.ITextModel, { versions: Version[]; last: string }>()

const moveHistory = ({ _past, _future }: History, outside: Edit[]) => ({
  _past: moveSteps(_past, outside, true),
  _future: moveSteps(_future, outside, false),
})

/**
 * The history that belongs to the text. Git may take one's own edits out, and bring them back into a text that others
 * have changed meanwhile. Then it is that of a version with more of one's own: of one that is nearer to the text, or of
 * which all of one's own is there again.
 */
function findHistory(versions: Version[], outside: Edit[], text: string) {
  let [restore, own, least] = [() => ({}), -1, Infinity]
  for (const version of versions.toReversed()) {
    const isSame = version.text === text
    if (!isSame && version.own <= own) continue
    own = version.own
    const changes = version === versions.at(-1) ? outside : findChanges(version.text, text)
    const history = moveHistory(version.restore(), changes)
    const distance = countLetters(changes)
    if (isSame || distance < least || countOwn(history._past) >= own) {
      restore = keep(history)
      least = distance
    }
    if (isSame) break
  }
  return restore()
}

/**
 * Makes edits of somebody else that are no step of the history. The steps that are there go on to take back one's own
 * edits, and only those.
 */
export function editBeneath(model: editor.ITextModel, outside: Edit[]) {
  const history = (model as unknown as WithHistory)._undoRedoService._editStacks.get(model.uri.toString())
  const operations = toOperations(model, outside)
  if (!history) return void model.applyEdits(operations)
  const former = model.getValue()
  // To compare a long log with fifty versions would take too much time, and to keep them too much memory.
  const isLong = former.length > 300_000
  const { versions, last } = formerly.get(model) ?? { versions: [], last: '' }
  // What one has edited since is missing in their history, so they only count where the text is the same again.
  if (last !== former) for (const version of versions) version.own = 0
  versions.push({ text: former, own: countOwn(history._past), restore: keep(history) })
  model.applyEdits(operations)
  const text = model.getValue()
  const undone = isLong ? 0 : countUndone(history._past, former, text)
  Object.assign(
    history,
    undone
      ? { _past: history._past.slice(0, -undone), _future: moveSteps(history._future, outside, false) }
      : findHistory(versions, outside, text),
  )
  formerly.set(model, { versions: isLong ? [] : versions.slice(-50), last: text })
}

/** Leaves out what was there before. The widget counts it in when one types over it. */
function withoutTypedOver({ at, gone, text }: Edit): Edit {
  const start = countShared(gone, text)
  const end = countShared(gone.slice(start), text.slice(start), true)
  const cut = (all: string) => all.slice(start, all.length - end)
  // Two pictures may have half of their code in common.
  const hasHalves = /\p{Cs}/u.test(`${cut(gone)} ${cut(text)}`)
  return hasHalves ? { at, gone, text } : { at: at + start, gone: cut(gone), text: cut(text) }
}

/** Where whole lines of one's own go or come back, others' lines begin at their first letter, not at the end before. */
function alignLines(edit: Edit, own: Edit[]): Edit {
  const { gone, text } = edit
  if (!text.startsWith('\n')) return edit
  const at = edit.at + 1
  const isAmong = own.some((lines) => lines.gone.endsWith('\n') && lines.gone[edit.at - lines.at] === '\n')
  if (!gone && isAmong) return { at, gone, text: `${text.slice(1)}\n` }
  const isBehind = own.some((lines) => lines.text.endsWith('\n') && lines.at === at)
  return gone.startsWith('\n') && isBehind ? { at, gone: gone.slice(1), text: text.slice(1) } : edit
}

/** A step with nothing left to take back goes, or Ctrl+Z would seem dead. */
function moveSteps(steps: Steps, outside: Edit[], isPast: boolean) {
  const left: Steps = []
  // The last step is the next one to be taken.
  for (const step of steps.toReversed()) {
    // This joins those that touch, as several cursors leave them.
    const own = rebase(editsOf(step, isPast).map(withoutTypedOver), [], true)
    outside = outside.map((edit) => alignLines(edit, own))
    const data = step.actual._data
    let shift = 0
    data.changes = rebase(own, outside, true).map(({ at, gone, text }) => {
      const after = at + shift
      shift += text.length - gone.length
      return isPast ? new TextChange(after, text, at, gone) : new TextChange(at, gone, after, text)
    })
    // The cursor's places are no longer right.
    data.beforeCursorState = data.afterCursorState = null
    outside = rebase(outside, own, false)
    if (data.changes.length > 0) left.unshift(step)
    step.actual.close()
  }
  return left
}
