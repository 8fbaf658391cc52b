import type { editor, IPosition } from 'monaco-editor/editor'
import { monaco } from './monaco'
import { findChanges, follow } from './text-changes'

/**
 * Turns an editor's text into another one by editing only what differs. So the cursor and the selection stay with their
 * words, and the change can be undone.
 */
export function editInto(view: editor.IStandaloneCodeEditor, text: string) {
  const model = view.getModel()!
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

  model.pushStackElement()
  model.pushEOL(next.getEndOfLineSequence())
  model.pushEditOperations(selections, edits, () => null)
  model.pushStackElement()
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

interface WithHiddenLines {
  setHiddenAreas(ranges: [], source: string, isForced: true): void
}

/** Leaves nothing to undo. `text` is what the editor holds already. */
export function forgetHistory(view: editor.IStandaloneCodeEditor, text: string) {
  const state = view.saveViewState()
  view.setValue(text)
  // The new value opens what is folded, but the editor still takes it for closed. So it has to hide the lines anew.
  ;(view as unknown as WithHiddenLines).setHiddenAreas([], '', true)
  view.restoreViewState(state)
}
