import type { editor, Selection } from 'monaco-editor/editor'
import { monaco } from './monaco'
import { findChanges } from './text-changes'

/** What is put in right at the cursor comes behind the word that it stands behind, or above the line that it begins. */
function anchorOf(range: Selection): editor.IModelDeltaDecoration {
  const { GrowsOnlyWhenTypingBefore, NeverGrowsWhenTypingAtEdges } = monaco.editor.TrackedRangeStickiness
  const isBehindWord = range.isEmpty() && range.startColumn > 1
  return {
    range,
    options: { stickiness: isBehindWord ? GrowsOnlyWhenTypingBefore : NeverGrowsWhenTypingAtEdges },
  }
}

/**
 * Turns an editor's text into another one by editing only what differs. So the cursor and the selection stay with their
 * words, and the change can be undone.
 */
export function editInto(view: editor.IStandaloneCodeEditor, text: string) {
  const model = view.getModel()!
  const next = monaco.editor.createModel(text)
  const edits = findChanges(model.getLinesContent(), next.getLinesContent()).map(({ from, to }) => ({
    range: from,
    text: next.getValueInRange(to),
  }))
  const selections = view.getSelections() ?? []
  const anchors = view.createDecorationsCollection(selections.map(anchorOf))

  model.pushStackElement()
  model.pushEOL(next.getEndOfLineSequence())
  model.pushEditOperations(selections, edits, () => null)
  model.pushStackElement()
  view.setSelections(
    anchors
      .getRanges()
      .map((range, index) => monaco.Selection.fromRange(range, selections[index]!.getDirection())),
  )
  anchors.clear()
  next.dispose()
}

/** Leaves nothing to undo. `text` is what the editor holds already. */
export function forgetHistory(view: editor.IStandaloneCodeEditor, text: string) {
  const state = view.saveViewState()
  view.setValue(text)
  view.restoreViewState(state)
}
