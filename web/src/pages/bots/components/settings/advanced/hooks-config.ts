/** The hooks file of a workspace. The server runs the hooks; the editor only counts and checks them. */
import { asRecord, parseJson } from '@/utils/records'

export const HOOKS_PATH = '/data/.tavro/hooks.json'

export const emptyHooksConfig = { version: 1, enabled: true, hooks: [] }

/**
 * Joined into one line and put between single quotes for `python3 -c`, so these statements must
 * not contain a single quote. The `or` parts replace null and missing values, and an empty command
 * is allowed without a question.
 */
const REVIEW_PROGRAM = [
  'import json, sys',
  'tool = json.load(sys.stdin).get("tool") or {}',
  'command = (tool.get("input") or {}).get("command") or ""',
  'print(json.dumps({"decision": "ask_approval" if command else "allow", "reason": "shell command requested"}))',
].join('; ')

/**
 * Only the logging hook is enabled; the review of shell commands is listed but has to be turned
 * on.
 */
export const defaultHooksConfig = {
  version: 1,
  enabled: true,
  defaults: { timeout: '10s', on_error: 'fail', max_output_bytes: 65536, trigger_nested_hooks: false },
  env: {},
  hooks: [
    {
      name: 'log tool results',
      event: 'PostToolUse',
      enabled: true,
      priority: 0,
      actions: [
        { type: 'command', command: 'mkdir -p .tavro && cat >> .tavro/hooks.log', on_error: 'ignore' },
      ],
    },
    {
      name: 'review shell commands',
      event: 'PreToolUse',
      matcher: '^exec$',
      enabled: false,
      priority: 10,
      actions: [{ type: 'command', command: `python3 -c '${REVIEW_PROGRAM}'`, on_error: 'block' }],
    },
  ],
}

/**
 * Has the fields that the review program reads, `tool.input.command`, and a tool name that its
 * matcher '^exec$' accepts.
 */
export const defaultTestPayload = (event: string) => ({
  event,
  tool: { name: 'exec', call_id: 'hooks-ui-test', input: { command: 'echo hook-test' } },
  extra: { source: 'bot-details' },
})

export const formatJson = (value: unknown) => JSON.stringify(value, null, 2)

/**
 * Tells a text that cannot be parsed from one without hooks: '{' is invalid, 'null' is valid with
 * a total of 0. A file or hook without `enabled` counts as on. `enabled` counts the hooks' own
 * switches, even if the whole file is off, and `actions` includes those of disabled hooks.
 */
export function summarizeHooks(text: string) {
  const parsed = parseJson(text)
  const config = asRecord(parsed)
  const hooks = Array.isArray(config.hooks) ? config.hooks.map((hook) => asRecord(hook)) : []
  return {
    isValid: parsed !== undefined,
    isActive: parsed !== undefined && config.enabled !== false,
    total: hooks.length,
    enabled: hooks.filter((hook) => hook.enabled !== false).length,
    actions: hooks.flatMap(({ actions }) => (Array.isArray(actions) ? actions : [])).length,
  }
}
