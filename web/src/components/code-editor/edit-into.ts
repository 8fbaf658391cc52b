import type { editor } from 'monaco-editor/editor'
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
}

/** Leaves nothing to undo. `text` is what the editor holds already. */
export function forgetHistory(view: editor.IStandaloneCodeEditor, text: string) {
  const state = view.saveViewState()
  view.setValue(text)
  view.restoreViewState(state)
}
