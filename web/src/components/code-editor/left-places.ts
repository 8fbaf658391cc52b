import type { editor } from 'monaco-editor/editor'

/** Cursor and scroll position of the files whose editors are gone, as after a look at another bot. */
export const leftPlaces = new Map<string, editor.ICodeEditorViewState | null>()
