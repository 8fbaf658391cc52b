import type { ComputerClass, WorkspaceSize } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import { type Bot, bots } from './bots'
import type { Team } from './teams'

const GIB = 1024 ** 3

/** Zero means unlimited, which only a self-hosted server allows. */
export type Size = Required<WorkspaceSize>

export const COMPUTER_CLASSES: ComputerClass[] = [
  { code: 'light-2c2g', name: 'Light', cpu_millicores: 2000, memory_bytes: 2 * GIB },
  { code: 'small-2c4g', name: 'Small', cpu_millicores: 2000, memory_bytes: 4 * GIB },
  { code: 'medium-4c8g', name: 'Medium', cpu_millicores: 4000, memory_bytes: 8 * GIB },
  { code: 'performance-8c16g', name: 'Performance', cpu_millicores: 8000, memory_bytes: 16 * GIB },
]
export const DEFAULT_CLASS_CODE = 'small-2c4g'
const DEFAULT_SIZE: Size = { cpu_millicores: 2000, memory_bytes: 4 * GIB, storage_bytes: 20 * GIB }

/** The saved size of each workspace, and the one that it was built with, keyed by bot id. */
const sizings = slice('workspace-sizes', () => new Map<string, { desired: Size; applied: Size }>())

export function sizingOf(state: State, bot: Bot) {
  const sizing = sizings(state).get(bot.id) ?? { desired: DEFAULT_SIZE, applied: DEFAULT_SIZE }
  sizings(state).set(bot.id, sizing)
  return sizing
}

/** The resources that the team's workspaces reserve together. */
export function teamUsage(state: State, team: Team, except?: Bot): Size {
  const sizes = [...bots(state).values()]
    .filter((bot) => bot.teamId === team.id && bot.id !== except?.id)
    .map((bot) => sizingOf(state, bot).desired)
  const total = (field: keyof Size) => sizes.reduce((sum, size) => sum + size[field], 0)
  return {
    cpu_millicores: total('cpu_millicores'),
    memory_bytes: total('memory_bytes'),
    storage_bytes: total('storage_bytes'),
  }
}

/** Refuses a size that is no class or exceeds the plan. The present size of `bot`, which changes, doesn't count. */
export function checkCloudSize(state: State, team: Team, size: Size, bot?: Bot) {
  const isOffered = COMPUTER_CLASSES.some(
    (offer) => offer.cpu_millicores === size.cpu_millicores && offer.memory_bytes === size.memory_bytes,
  )
  if (!isOffered) throw new Failure(422, 'workspace.resource_class_unavailable')
  const others = teamUsage(state, team, bot)
  const { max_cpu_milli, max_memory_bytes, max_storage_bytes } = team.claims
  if (
    others.cpu_millicores + size.cpu_millicores > max_cpu_milli ||
    others.memory_bytes + size.memory_bytes > max_memory_bytes
  ) {
    throw new Failure(409, 'workspace.resource_quota_exceeded')
  }
  if (others.storage_bytes + size.storage_bytes > max_storage_bytes) {
    throw new Failure(409, 'workspace.storage_quota_exceeded')
  }
}
