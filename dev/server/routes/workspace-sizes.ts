/*
 * Reports the size and load of a bot's workspace and lets a manager change its size. A desired and
 * an applied size are kept side by side: a change writes both on a cloud runtime but only the
 * desired one elsewhere, and metricsOf compares them to tell whether the workspace must be
 * recreated. Further routes list the classes with the team's limits and the team's total usage.
 */
import { isDeepStrictEqual } from 'node:util'
import type { WorkspaceMetrics, WorkspaceSize } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { dataPlane, get, put } from '../core/route'
import type { State } from '../core/state'
import type { Bot } from '../world/bots'
import { findContainer } from '../world/containers'
import {
  checkCloudSize,
  COMPUTER_CLASSES,
  DEFAULT_CLASS_CODE,
  sizingOf,
  teamUsage,
} from '../world/workspace-sizes'
import { capabilities } from './ping'

const MIB = 1024 ** 2

/** The readings are made up: a workspace here is a folder, not a container. */
function metricsOf(state: State, bot: Bot): WorkspaceMetrics {
  const { desired, applied } = sizingOf(state, bot)
  // Moves between 0 and 1 about once a minute, so CPU use runs from 3 to 12 percent and memory
  // from 410 to 470 MiB.
  const swing = Math.abs(Math.sin(Date.now() / 20_000))
  // Fixed at 1840 MiB, so a desired storage of 1024 MiB reports being over the soft limit, while 0
  // never does.
  const usedBytes = 1840 * MIB
  const container = findContainer(state, bot)
  // A stopped container shows storage but no CPU or memory; without a container, storage is
  // missing too.
  const isRunning = container?.running ?? false
  return {
    supported: true,
    sampled_at: new Date().toISOString(),
    status: { task_running: isRunning },
    metrics: {
      ...(isRunning && {
        cpu: { usage_percent: 3 + 9 * swing, cores: applied.cpu_millicores / 1000 },
        memory: { usage_bytes: Math.round(410 + 60 * swing) * MIB, limit_bytes: applied.memory_bytes },
      }),
      storage: container && { used_bytes: usedBytes, limit_bytes: applied.storage_bytes },
    },
    resource_limits: {
      desired,
      requires_recreate: !isDeepStrictEqual(desired, applied),
      observed: { storage_over_soft_limit: desired.storage_bytes > 0 && usedBytes > desired.storage_bytes },
      capabilities: { storage: { hard_limit_supported: capabilities(state).cloud_runtime } },
    },
  }
}

export default dataPlane(
  get('/workspace/classes', ({ team: { claims } }) => ({
    classes: COMPUTER_CLASSES,
    default_class_code: DEFAULT_CLASS_CODE,
    max_cpu_milli: claims.max_cpu_milli,
    max_memory_bytes: claims.max_memory_bytes,
    max_storage_bytes: claims.max_storage_bytes,
  })),

  get('/workspace/resource-usage', ({ state, team }) => ({
    ...teamUsage(state, team),
    storage_complete: true,
  })),

  get('/bots/{bot_id}/container/metrics', ({ state, bot }) => metricsOf(state, bot)),

  /** A cloud computer restarts with its new size; a self-hosted workspace waits for a rebuild. */
  put('/bots/{bot_id}/container/metrics', { needs: 'manage' }, (call) => {
    const { state, team, bot } = call
    const { resource_limits } = call.body<{ resource_limits: WorkspaceSize }>('resource_limits')
    const { cpu_millicores = 0, memory_bytes = 0, storage_bytes = 0 } = resource_limits
    // Built from the three known members, so others in the request are dropped and missing ones
    // count as 0.
    const size = { cpu_millicores, memory_bytes, storage_bytes }
    // Refuses negative, fractional and non-numeric amounts, as well as integers too large to be
    // exact.
    if (!Object.values(size).every((amount) => Number.isSafeInteger(amount) && amount >= 0)) {
      throw new Failure(400, 'http.bad_request')
    }
    const sizing = sizingOf(state, bot)
    if (capabilities(state).cloud_runtime) {
      // Cloud storage can grow or stay the same but not shrink, and leaving it out counts as 0.
      if (storage_bytes < sizing.desired.storage_bytes) throw new Failure(400, 'http.bad_request')
      checkCloudSize(state, team, size, bot)
      // Reached only after both cloud checks pass, so a refused size changes neither value.
      sizing.applied = size
    }
    // Without a cloud runtime this is the only change, so the answer reports requires_recreate
    // when the new size differs from the applied one.
    sizing.desired = size
    return metricsOf(state, bot)
  }),
)
