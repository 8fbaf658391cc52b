/** Parts of the editor widget that its package brings without types, as far as they are used. */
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

declare module 'monaco-editor/base/common/diff/diff.js' {
  interface StringChange {
    originalStart: number
    originalLength: number
    modifiedStart: number
    modifiedLength: number
  }
  export function stringDiff(original: string, modified: string, pretty: boolean): StringChange[]
}

declare module 'monaco-editor/editor/common/core/textChange.js' {
  export class TextChange {
    constructor(oldPosition: number, oldText: string, newPosition: number, newText: string)
    readonly oldPosition: number
    readonly oldText: string
    readonly newPosition: number
    readonly newText: string
  }
}

declare module 'monaco-editor/platform/actions/common/actions.js' {
  /** A context menu asks `when` each time it opens. */
  interface MenuItem {
    command?: { id: string }
    when?: { evaluate(): boolean }
  }
  export const MenuId: { EditorContext: unknown }
  export const MenuRegistry: { getMenuItems(id: unknown): MenuItem[] }
}
declare module 'monaco-editor/platform/contextkey/common/contextkey.js' {
  export const ContextKeyExpr: { false(): { evaluate(): boolean } }
}
