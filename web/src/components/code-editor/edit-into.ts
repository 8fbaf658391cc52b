import type { editor, IPosition } from 'monaco-editor/editor'
import { monaco } from './monaco'
import { editBeneath } from './own-steps'
import { findChanges, follow } from './text-changes'

function pushStep(model: editor.ITextModel, edits: editor.IIdentifiedSingleEditOperation[]) {
  model.pushStackElement()
  model.pushEditOperations([], edits, () => null)
  model.pushStackElement()
}

/**
 * Turns an editor's text into another one by editing only what differs. So the cursor and the selection stay with their
 * words. Without a step of its own, the change can't be undone, and one's own edits still can.
 */
export function editInto(view: editor.IStandaloneCodeEditor, held: string, text: string, isStep: boolean) {
  const model = view.getModel()!
  const make = isStep ? pushStep : editBeneath
  if (text.startsWith(held)) {
    // As a log grows. To compare and copy all of a long one would take too long.
    const selections = view.getSelections() ?? []
    const end = model.getFullModelRange().getEndPosition()
    make(model, [{ range: monaco.Range.fromPositions(end), text: text.slice(held.length) }])
    view.setSelections(selections)
    return
  }
  const next = monaco.editor.createModel(text)
  const [former, lines] = [model.getLinesContent(), next.getLinesContent()]
  const changes = findChanges(former, lines)
  const edits = changes.map(({ from, to }) => ({ range: from, text: next.getValueInRange(to) }))
  const selections = view.getSelections() ?? []
  const heightOf = ({ lineNumber, column }: IPosition) =>
    view.getTopForPosition(lineNumber, column) - view.getScrollTop()
  const isInSight = (top: number) => top >= 0 && top < view.getLayoutInfo().height
  const cursor = view.getPosition()!
  const place = isInSight(heightOf(cursor))
    ? cursor
    : (view.getVisibleRanges()[0]?.getStartPosition() ?? cursor)
  const formerHeight = heightOf(place)

  make(model, edits)
  view.setSelections(
    selections.map((selection) => {
      const start = follow(selection.getSelectionStart(), former, lines, changes)
      return monaco.Selection.fromPositions(start, follow(selection.getPosition(), former, lines, changes))
    }),
  )
  next.dispose()

  // The line that one writes in, or else the first in sight, stays where it is on the screen. At the top of the text, it
  // may move within sight.
  const height = heightOf(follow(place, former, lines, changes))
  if (view.getScrollTop() > 0 || !isInSight(height))
    view.setScrollTop(view.getScrollTop() + height - formerHeight)
}
