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

/** How many letters the steps take back. */
function countOwn(past: Steps) {
  let count = 0
  for (const step of past) {
    for (const { gone } of editsOf(step, true)) count += gone.length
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
  /** How many of its letters are one's own. */
  own: number
  restore: () => History
}

/** The texts before somebody else's last edits, and the version of the model after them. */
const formerly = new WeakMap<editor.ITextModel, { versions: Version[]; id: number }>()

const moveHistory = ({ _past, _future }: History, outside: Edit[]) => ({
  _past: moveSteps(_past, outside, true),
  _future: moveSteps(_future, outside, false),
})

/**
 * The history that belongs to the text: that of the version of which most of one's own is there. Git may have taken it
 * out, and brought it back into a text that others have changed meanwhile.
 */
function findHistory(versions: Version[], outside: Edit[], text: string) {
  let [restore, own, most] = [() => ({}), -1, -1]
  for (const version of versions.toReversed()) {
    const isSame = version.text === text
    if (!isSame && version.own <= most) continue
    most = version.own
    const changes = version === versions.at(-1) ? outside : findChanges(version.text, text)
    const history = moveHistory(version.restore(), changes)
    const left = countOwn(history._past)
    if (isSame || left > own) [restore, own] = [keep(history), left]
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
  const { versions, id } = formerly.get(model) ?? { versions: [], id: 0 }
  // What one has edited since is missing in their history, so they only count where the text is the same again.
  if (id !== model.getAlternativeVersionId()) for (const version of versions) version.own = 0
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
  formerly.set(model, { versions: isLong ? [] : versions.slice(-50), id: model.getAlternativeVersionId() })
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

/** Has lines that were put in among whole lines of one's own end as those do. */
function alignLines(edit: Edit, own: Edit[]): Edit {
  const { at, gone, text } = edit
  const isAmong = own.some((lines) => lines.gone.endsWith('\n') && lines.gone[at - lines.at] === '\n')
  return isAmong && !gone && text.startsWith('\n') ? { at: at + 1, gone, text: `${text.slice(1)}\n` } : edit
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
