import type { InjectionKey } from 'vue'

/** The workbench as links in a text see it. Both answer whether it could be opened. */
export type WorkspaceOpener = {
  openFile: (path: string) => boolean
  openBrowserAt: (address: string) => boolean
}

export const workspaceOpenerKey: InjectionKey<WorkspaceOpener> = Symbol('workspace-opener')
