import { expect, it } from 'vitest'
import { readAgentAuthorizationDraft, writeAgentAuthorizationDraft } from './agent-authorization-draft'
import { currentTeamId } from './api-client'

it('finds a staged key only in the team that it was staged for', () => {
  const draft = { id: 'staged', runtime: 'codex' }
  const found = (teamId: string) => {
    currentTeamId.value = teamId
    return readAgentAuthorizationDraft('key')
  }
  currentTeamId.value = 'northwind'
  writeAgentAuthorizationDraft('key', draft)
  expect([found('harbour'), found('northwind')]).toEqual([undefined, draft])
})
