/** What the direct runtimes offer: modes, plan mode and commands. Their texts are the client's, named by key. */
import type { RuntimeCommand, RuntimeControls, RuntimeMode } from '@tavro/sdk'
import { Failure } from '../../core/failure'

interface DirectRuntime {
  /** The runtime's name in the translation catalogs. */
  key: string
  /** The first is in force unless another was chosen. */
  modes: Omit<RuntimeMode, 'i18n_key'>[]
  commands: string[]
  hasPlanMode?: boolean
  appliesModesOnNextTurn?: boolean
  forksLatestOnly?: boolean
}

const RUNTIMES = new Map<string, DirectRuntime>([
  [
    'codex',
    {
      key: 'codex',
      modes: [
        { id: 'strict', icon: 'hand' },
        { id: 'policy', icon: 'shield-terminal' },
        { id: 'yolo', warning: true },
      ],
      commands: ['review', 'status', 'skills', 'mcp', 'compact', 'goal'],
      hasPlanMode: true,
      appliesModesOnNextTurn: true,
    },
  ],
  [
    'claude-code',
    {
      key: 'claudeCode',
      modes: [
        { id: 'inherit' },
        { id: 'default', icon: 'hand' },
        { id: 'acceptEdits', icon: 'file-pen' },
        { id: 'auto', icon: 'shield-terminal' },
        { id: 'bypassPermissions', warning: true },
      ],
      commands: ['status', 'skills', 'mcp', 'compact', 'goal'],
      hasPlanMode: true,
    },
  ],
  [
    'grok-build',
    {
      key: 'grokBuild',
      modes: [
        { id: 'ask', icon: 'hand' },
        { id: 'auto', icon: 'shield-terminal' },
        { id: 'alwaysApprove', warning: true },
      ],
      commands: ['status', 'compact'],
      forksLatestOnly: true,
    },
  ],
])

const COMMAND_KINDS: Record<string, string> = { review: 'turn', goal: 'turn', compact: 'operation' }

/** An example of a workspace's own skill among the commands. */
const CHANGELOG_SKILL: RuntimeCommand = {
  name: 'changelog',
  kind: 'turn',
  description: 'Writes the changelog entry for the current branch',
  skill: true,
}

export function directControls(
  runtimeName: string,
  chosen: { modeId?: string; isPlanning?: boolean },
): RuntimeControls {
  const runtime = RUNTIMES.get(runtimeName)
  if (!runtime) throw new Failure(409, 'runtime_control.unsupported')
  const prefix = `runtime.${runtime.key}`
  const commands = runtime.commands.map((name) => ({
    name,
    kind: COMMAND_KINDS[name] ?? 'read',
    i18n_key: `${prefix}.commands.${name}`,
  }))
  return {
    commands: runtime.commands.includes('skills') ? [...commands, CHANGELOG_SKILL] : commands,
    modes: {
      kind: 'permission',
      supported: true,
      available_modes: runtime.modes.map((mode) => ({ ...mode, i18n_key: `${prefix}.modes.${mode.id}` })),
      current_mode_id: chosen.modeId || runtime.modes[0]?.id,
      apply_on_next_turn: runtime.appliesModesOnNextTurn,
    },
    ...(runtime.hasPlanMode && {
      plan_mode: {
        available_modes: ['default', 'plan'].map((id) => ({ id, i18n_key: `runtime.planModes.${id}` })),
        current_mode_id: chosen.isPlanning ? 'plan' : 'default',
      },
    }),
    capabilities: {
      goal: runtime.commands.includes('goal'),
      plan_mode: !!runtime.hasPlanMode,
      permission_modes: true,
      compact: true,
      fork_latest_only: !!runtime.forksLatestOnly,
    },
  }
}
