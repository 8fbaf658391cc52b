import type { Call } from '../../core/call'
import { Failure } from '../../core/failure'
import { catalogOf, type ModelCatalog, providerOf, type StoredProvider } from '../models'
import { managesTeam } from '../teams'

export type TeamCall = Pick<Call, 'state' | 'team' | 'user' | 'params'>

/** Every member reads the team's providers; owners and admins change and test them. */
export function requireManager({ team, user }: TeamCall) {
  if (!managesTeam(team, user)) throw new Failure(403, 'http.forbidden')
}

export function catalogToChange(call: TeamCall): ModelCatalog {
  requireManager(call)
  return catalogOf(call.state, call.team.id)
}

/** A provider that the team has set up itself: by default the one that the path names. */
export function ownProvider(call: TeamCall, id = call.params.id ?? ''): StoredProvider {
  const provider = providerOf(catalogToChange(call), id)
  if (provider.managed) throw new Failure(403, 'provider.managed_readonly')
  return provider
}
