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

/** How many steps lead from one text to another; 0 when they don't lead there. */
function countSteps(steps: Steps, isPast: boolean, from: string, to: string) {
  for (const [index, step] of steps.toReversed().entries()) {
    for (const { at, gone, text } of editsOf(step, isPast).toReversed())
      from = from.slice(0, at) + text + from.slice(at + gone.length)
    step.actual.close()
    if (from === to) return index + 1
  }
  return 0
}

/** A text before somebody else's edits, with its history as it was then, and what those edits removed. */
interface Version extends History {
  text: string
  data: Map<Steps[number], Step['_data']>
  gone: string
}

const formerly = new WeakMap<editor.ITextModel, Version[]>()

function remember(model: editor.ITextModel, { _past, _future }: History, outside: Edit[]) {
  const steps = [..._past, ..._future]
  for (const { actual } of steps) actual.close()
  const version = {
    text: model.getValue(),
    _past: [..._past],
    _future: [..._future],
    data: new Map(steps.map((step) => [step, step.actual._data])),
    gone: outside.map((edit) => edit.gone).join(''),
  }
  formerly.set(model, [...(formerly.get(model) ?? []), version].slice(-50))
}

/** The history that belongs to the text, if git has only taken one's own edits out or brought them back. */
function findHistory(model: editor.ITextModel, { _past, _future }: History, former: string, outside: Edit[]) {
  const text = model.getValue()
  const way = -countSteps(_past, true, former, text) || countSteps(_future, false, former, text)
  if (way) {
    const steps = [..._past, ..._future.toReversed()]
    const place = _past.length + way
    return { _past: steps.slice(0, place), _future: steps.slice(place).toReversed() }
  }
  const coming = outside.map((edit) => edit.text).join('')
  // What went may come back into a text that others have changed meanwhile. One's own newer steps would be missing.
  const isBack = ({ gone, ...version }: Version) =>
    coming &&
    gone === coming &&
    _past.every((step) => version._past.includes(step)) &&
    _future.every((step) => version._future.includes(step))
  const known = formerly.get(model)!.findLast((version) => version.text === text || isBack(version))
  if (!known) return undefined
  for (const [step, data] of known.data) step.actual._data = data
  return moveHistory(known, findChanges(known.text, text))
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
  // To keep fifty versions of a long log would take too much memory.
  const isLong = former.length > 300_000
  if (isLong) formerly.delete(model)
  else remember(model, history, outside)
  model.applyEdits(operations)
  Object.assign(
    history,
    (!isLong && findHistory(model, history, former, outside)) || moveHistory(history, outside),
  )
}

function moveHistory({ _past, _future }: History, outside: Edit[]) {
  return { _past: moveSteps(_past, outside, true), _future: moveSteps(_future, outside, false) }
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

/** A step with nothing left to take back goes, or Ctrl+Z would seem dead. */
function moveSteps(steps: Steps, outside: Edit[], isPast: boolean) {
  const left: Steps = []
  // The last step is the next one to be taken.
  for (const step of steps.toReversed()) {
    // This joins those that touch, as several cursors leave them.
    const own = rebase(editsOf(step, isPast).map(withoutTypedOver), [], true)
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
