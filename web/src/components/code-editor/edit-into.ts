import type { editor, Selection } from 'monaco-editor/editor'
import { monaco } from './monaco'
import { findChanges, follow } from './text-changes'

/**
 * Where a selection goes. What is put in right at the cursor comes behind the word that it stands behind, or above the
 * line that it begins.
 */
function moved(selection: Selection, changes: ReturnType<typeof findChanges>) {
  const isBehindWord = selection.isEmpty() && selection.startColumn > 1
  const start = follow(selection.getStartPosition(), changes, isBehindWord)
  const end = selection.isEmpty() ? start : follow(selection.getEndPosition(), changes, true)
  const range = monaco.Range.fromPositions(start, end)
  return monaco.Selection.fromRange(range, selection.getDirection())
}

/**
 * Turns an editor's text into another one by editing only what differs. So the cursor and the selection stay with their
 * words, and the change can be undone.
 */
export function editInto(view: editor.IStandaloneCodeEditor, text: string) {
  const model = view.getModel()!
  const next = monaco.editor.createModel(text)
  const changes = findChanges(model.getLinesContent(), next.getLinesContent())
  const edits = changes.map(({ from, to }) => ({ range: from, text: next.getValueInRange(to) }))
  const selections = view.getSelections() ?? []

  model.pushStackElement()
  model.pushEOL(next.getEndOfLineSequence())
  model.pushEditOperations(selections, edits, () => null)
  model.pushStackElement()
  view.setSelections(selections.map((selection) => moved(selection, changes)))
  next.dispose()
}

/** Leaves nothing to undo. `text` is what the editor holds already. */
export function forgetHistory(view: editor.IStandaloneCodeEditor, text: string) {
  const state = view.saveViewState()
  view.setValue(text)
  view.restoreViewState(state)
}
