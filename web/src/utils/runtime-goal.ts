const NO_GOALS = new Map([
  ['codex', ['resume']],
  ['claude-code', ['clear', 'stop', 'off', 'reset', 'none', 'cancel']],
])

/** The goal that a message sets for a coding agent; null when the words after "/goal" only steer a goal. */
export function runtimeGoalObjective(text: string, runtime: string): string | null {
  const controls = NO_GOALS.get(runtime)
  const [, objective = ''] = /^\/goal\s+(.+)$/s.exec(text.trim()) ?? []
  if (!controls || !objective) return null
  return controls.includes(runtime === 'codex' ? objective : objective.toLowerCase()) ? null : objective
}
