/*
 * Tracks the workspace container of each bot and makes its record only when it is first asked for.
 * Three accessors build on one another: `findContainer` may answer undefined, `containerOf` turns
 * that into a 404, and `settledContainerOf` also refuses while a deletion runs. Code that changes
 * a container should use the last one.
 */
import type { ContainerInfo, ContainerRemoval } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { slice, type State } from '../core/state'
import type { Bot } from './bots'

export const DEFAULT_IMAGE = 'docker.io/tavro/workspace:2.14'

export interface Container {
  image: string
  devices: string[]
  running: boolean
  legacy: boolean
  createdAt: string
  updatedAt: string
  removal?: ContainerRemoval
  /** For tests: the next deletion fails. */
  failsRemoval?: boolean
  /** The request whose action failed last. */
  failedRequestId?: string
}

/** Keyed by bot id; null once a workspace has been deleted. */
export const containers = slice('containers', () => new Map<string, Container | null>(), {
  onRestore(all) {
    for (const container of all.values()) {
      // A deletion cut off by a restart would otherwise stay 'removing', and `settledContainerOf`
      // would go on answering 409.
      if (container?.removal) container.removal.state = 'failed'
    }
  },
})

export function newContainer(more: Partial<Container> = {}): Container {
  const now = new Date().toISOString()
  return {
    image: DEFAULT_IMAGE,
    devices: [],
    running: true,
    legacy: false,
    createdAt: now,
    updatedAt: now,
    ...more,
  }
}

/** A bot that is ready has a workspace, unless it was deleted. */
export function findContainer(state: State, bot: Bot): Container | undefined {
  // Tests with `has` because null is an entry too: a deleted workspace must not come back on the
  // next read. A bot that is 'creating' or 'failed' gets no container here.
  if (!containers(state).has(bot.id) && (bot.status === 'ready' || bot.status === 'deleting')) {
    // The new record takes its dates from the bot, not from the moment of the first read.
    const { active: running, createdAt, updatedAt } = bot
    containers(state).set(bot.id, newContainer({ running, createdAt, updatedAt }))
  }
  // Turns the null of a deleted workspace into undefined, so callers have one case to handle.
  return containers(state).get(bot.id) ?? undefined
}

export function containerOf(state: State, bot: Bot): Container {
  const container = findContainer(state, bot)
  if (!container) throw new Failure(404, 'workspace_not_found')
  return container
}

/** The container, when it may be changed. Refuses while the workspace is being deleted. */
export function settledContainerOf(state: State, bot: Bot): Container {
  const container = containerOf(state, bot)
  if (container.removal?.state === 'removing') throw new Failure(409, 'workspace.busy')
  return container
}

/**
 * `last_error` and `request_id` both depend on `failedRequestId`, so they appear and vanish
 * together.
 */
export const containerRecord = (bot: Bot, container: Container): ContainerInfo => ({
  workspace_backend: 'container',
  container_id: `workspace-${bot.id}`,
  namespace: 'tavro',
  container_path: `/var/lib/tavro/workspaces/${bot.id}`,
  status: container.running ? 'running' : 'stopped',
  task_running: container.running,
  image: container.image,
  cdi_devices: container.devices,
  legacy: container.legacy,
  removal: container.removal,
  last_error: container.failedRequestId && 'the runtime refused the request',
  request_id: container.failedRequestId,
  created_at: container.createdAt,
  updated_at: container.updatedAt,
})
