import { type editor, Range } from 'monaco-editor/editor'
import { TextChange } from 'monaco-editor/editor/common/core/textChange.js'
import { countShared, type Edit, rebase } from './rebase-edits'

/** A step of the widget's history. What it changes can be read and replaced while it is open. */
interface Step {
  open(): void
  close(): void
  _data: { changes: TextChange[]; beforeCursorState: null; afterCursorState: null }
}
type Steps = { actual: Step }[]
interface WithHistory {
  _undoRedoService: { _editStacks: Map<string, { _past: Steps; _future: Steps }> }
}

export function toOperations(model: editor.ITextModel, edits: Edit[]) {
  return edits.map(({ at, gone, text }) => ({
    range: Range.fromPositions(model.getPositionAt(at), model.getPositionAt(at + gone.length)),
    text,
  }))
}

/** Remembers how the steps are now, and returns what makes them so again. */
function keep(steps: Steps) {
  const kept = steps.map((step) => {
    step.actual.close()
    return { step, data: step.actual._data }
  })
  return () =>
    kept.map(({ step, data }) => {
      step.actual._data = data
      return step
    })
}

/** Each text before somebody else's last edit. Git often goes there and back, and the history belongs to the text. */
const formerly = new WeakMap<editor.ITextModel, { text: string; past: () => Steps; future: () => Steps }>()

/**
 * Makes edits of somebody else that are no step of the history. The steps that are there go on to take back one's own
 * edits, and only those.
 */
export function editBeneath(model: editor.ITextModel, outside: Edit[]) {
  const history = (model as unknown as WithHistory)._undoRedoService._editStacks.get(model.uri.toString())
  const operations = toOperations(model, outside)
  if (!history) return void model.applyEdits(operations)
  const former = formerly.get(model)
  formerly.set(model, { text: model.getValue(), past: keep(history._past), future: keep(history._future) })
  model.applyEdits(operations)
  const isBack = former?.text === model.getValue()
  history._past = isBack ? former.past() : moveSteps(history._past, outside, true)
  history._future = isBack ? former.future() : moveSteps(history._future, outside, false)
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
    step.actual.open()
    const data = step.actual._data
    const changes = data.changes.map(({ oldPosition, oldText, newPosition, newText }) =>
      isPast
        ? { at: newPosition, gone: newText, text: oldText }
        : { at: oldPosition, gone: oldText, text: newText },
    )
    // This joins those that touch, as several cursors leave them.
    const own = rebase(changes.map(withoutTypedOver), [], true)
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
