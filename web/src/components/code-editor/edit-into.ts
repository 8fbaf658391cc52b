import type { editor, Selection } from 'monaco-editor/editor'
import { linesDiffComputers } from 'monaco-editor/editor/common/diff/linesDiffComputers.js'
import { monaco } from './monaco'

const DIFF_OPTIONS = { ignoreTrimWhitespace: false, maxComputationTimeMs: 100, computeMoves: false }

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
  const { changes } = linesDiffComputers
    .getDefault()
    .computeDiff(model.getLinesContent(), next.getLinesContent(), DIFF_OPTIONS)
  const edits = changes
    .flatMap(({ innerChanges }) => innerChanges)
    .map(({ originalRange, modifiedRange }) => ({
      range: originalRange,
      text: next.getValueInRange(modifiedRange),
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
