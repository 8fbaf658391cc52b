import type { editor, Uri } from 'monaco-editor/editor'
import { TextChange } from 'monaco-editor/editor/common/core/textChange.js'
import { type Edit, leaveWords, rebase } from './rebase-edits'

/** A step of the widget's history. What it changes can be read and replaced while it is open. */
interface Step {
  open(): void
  close(): void
  _data: { changes: TextChange[]; beforeCursorState: null; afterCursorState: null }
}
interface WithHistory {
  _undoRedoService: { getElements(uri: Uri): { past: Step[]; future: Step[] } }
}

/**
 * Makes edits of somebody else that are no step of the history. The steps that are there go on to take back one's own
 * edits, and only those.
 */
export function editBeneath(model: editor.ITextModel, edits: editor.IIdentifiedSingleEditOperation[]) {
  const outside = edits.flatMap(({ range, text }) =>
    leaveWords({
      at: model.getOffsetAt({ lineNumber: range.startLineNumber, column: range.startColumn }),
      gone: model.getValueInRange(range),
      text: text ?? '',
    }),
  )
  const { past, future } = (model as unknown as WithHistory)._undoRedoService.getElements(model.uri)
  moveSteps(past, outside, true)
  moveSteps(future, outside, false)
  model.applyEdits(edits)
}

function moveSteps(steps: Step[], outside: Edit[], isPast: boolean) {
  // The last step is the next one to be taken.
  const next = steps.toReversed()
  const moved = next.map((step) => {
    step.open()
    const data = step._data
    const own = data.changes.map(({ oldPosition, oldText, newPosition, newText }) =>
      isPast
        ? { at: newPosition, gone: newText, text: oldText }
        : { at: oldPosition, gone: oldText, text: newText },
    )
    let shift = 0
    data.changes = rebase(own, outside, true).map(({ at, gone, text }) => {
      const after = at + shift
      shift += text.length - gone.length
      return isPast ? new TextChange(after, text, at, gone) : new TextChange(at, gone, after, text)
    })
    // The cursor's places are no longer right.
    data.beforeCursorState = data.afterCursorState = null
    outside = rebase(outside, own, false)
    return data
  })
  // A step with nothing left to take back goes to the end, or Ctrl+Z would seem dead.
  const isEmpty = ({ changes }: Step['_data']) => changes.length === 0
  const ordered = [...moved.filter((data) => !isEmpty(data)), ...moved.filter(isEmpty)]
  next.forEach((step, index) => {
    step._data = ordered[index]!
    step.close()
  })
}
