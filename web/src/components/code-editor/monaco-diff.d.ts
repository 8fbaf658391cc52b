/** The editor's own comparison, which the package brings without types; this is the part of it that is used. */
declare module 'monaco-editor/editor/common/diff/linesDiffComputers.js' {
  import type { Range } from 'monaco-editor/editor'

  interface LinesDiff {
    changes: { innerChanges: { originalRange: Range; modifiedRange: Range }[] }[]
  }
  interface DiffOptions {
    ignoreTrimWhitespace: boolean
    maxComputationTimeMs: number
    computeMoves: boolean
  }
  export const linesDiffComputers: {
    getDefault(): { computeDiff(original: string[], modified: string[], options: DiffOptions): LinesDiff }
  }
}
