/** Parts of the editor widget that its package brings without types, as far as they are used. */
declare module 'monaco-editor/base/common/diff/diff.js' {
  interface Sequence {
    getElements(): string[]
  }
  interface Change {
    originalStart: number
    originalLength: number
    modifiedStart: number
    modifiedLength: number
  }
  export class LcsDiff {
    constructor(original: Sequence, modified: Sequence, mayGoOn: () => boolean)
    ComputeDiff(pretty: boolean): { changes: Change[] }
  }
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
