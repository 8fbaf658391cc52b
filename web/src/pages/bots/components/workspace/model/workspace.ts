import { createCreateForm } from './create-form'
import { createWorkspaceActions } from './workspace-actions'
import { createWorkspaceCreation } from './workspace-creation'
import { createWorkspaceState, type WorkspaceContext } from './workspace-state'

export type Workspace = ReturnType<typeof createWorkspace>

/** One bot's workspace. It belongs to no component: a recreation goes on when its page is left. */
export function createWorkspace(context: WorkspaceContext, onCreated: () => void) {
  const form = createCreateForm()
  const state = createWorkspaceState(context, form.presetAfterRemoval)
  const actions = createWorkspaceActions(context, state)
  const creation = createWorkspaceCreation(context, { state, actions, form, onCreated })
  return { state, actions, form, creation }
}
