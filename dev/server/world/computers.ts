/*
 * Records users' computers and the bots that may work on them, in two maps: computers by their id,
 * access entries by target id. An entry points to its computer by id alone, so removing a computer
 * has to clear both maps. `workspaceTargetsOf` joins them with the bot's own workspace into the
 * list of places where it can work. A computer counts as online exactly while its `disconnect` is
 * set.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import type { Bot } from './bots'

/** A user's own computer, on which the bots of their team can work. */
export interface Computer {
  id: string
  userId: string
  teamId: string
  name: string
  /** Empty until the computer has connected for the first time. */
  hostname: string
  key: string
  /** Closes the computer's open connection; missing while it is offline. */
  disconnect?: () => void
}

/** A computer on which a bot may work. */
export interface ComputerAccess {
  targetId: string
  botId: string
  computerId: string
  /** The bot works here by default. */
  primary?: boolean
}

export const computers = slice('computers', () => new Map<string, Computer>())
export const computerAccess = slice('computer-access', () => new Map<string, ComputerAccess>())

export function addComputer(state: State, owner: Pick<Computer, 'userId' | 'teamId' | 'name'>): Computer {
  // 24 random bytes become 32 base64url characters after the prefix, with no padding.
  const key = `tavro_rt_${randomBytes(24).toString('base64url')}`
  const computer = { ...owner, id: randomUUID(), hostname: '', key }
  computers(state).set(computer.id, computer)
  return computer
}

export function computerOf(state: State, userId: string, id: string): Computer {
  const computer = computers(state).get(id)
  // An unknown id fails this comparison as well, so it gets the same 404 as a computer of another
  // user.
  if (computer?.userId !== userId) throw new Failure(404, 'http.not_found')
  return computer
}

export function removeComputer(state: State, computer: Computer) {
  computers(state).delete(computer.id)
  // A Map allows entries to be deleted while its values are being iterated, so no copy is needed.
  for (const { targetId, computerId } of computerAccess(state).values()) {
    if (computerId === computer.id) computerAccess(state).delete(targetId)
  }
  // Comes last, so that code run by the closing connection no longer finds the computer or its
  // access entries.
  computer.disconnect?.()
}

export function grantAccess(state: State, bot: Bot, computer: Computer): ComputerAccess {
  // Granting access twice returns the existing entry, which keeps its target id and its `primary`
  // flag.
  const known = [...computerAccess(state).values()].find(
    ({ botId, computerId }) => botId === bot.id && computerId === computer.id,
  )
  const access = known ?? { targetId: randomUUID(), botId: bot.id, computerId: computer.id }
  computerAccess(state).set(access.targetId, access)
  return access
}

/** The bot's own workspace. */
const NATIVE = {
  target_id: 'native',
  kind: 'native',
  name: '',
  status: 'online',
  online: true,
}

export function remoteTarget(state: State, { targetId, computerId, primary = false }: ComputerAccess) {
  // May be undefined; the target is then shown as offline, with the computer's id as its name. The
  // name falls back with `||`, so an empty name or hostname is skipped too.
  const computer = computers(state).get(computerId)
  const online = computer?.disconnect !== undefined
  return {
    target_id: targetId,
    kind: 'remote',
    name: computer?.name || computer?.hostname || computerId,
    status: online ? 'online' : 'offline',
    online,
    primary,
    runtime_id: computerId,
  }
}

export const accessOf = (state: State, bot: Bot) =>
  [...computerAccess(state).values()].filter(({ botId }) => botId === bot.id)

export function workspaceTargetsOf(state: State, bot: Bot) {
  const remotes = accessOf(state, bot).map((access) => remoteTarget(state, access))
  // The native workspace is the default unless a remote target claims that, so at least one target
  // in the list is primary.
  return [{ ...NATIVE, primary: !remotes.some(({ primary }) => primary) }, ...remotes]
}
