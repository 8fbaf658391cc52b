/** The slash commands that an external agent's runtime offers. */
import type { RuntimeCommand } from '@tavro/sdk'
import { asText, trimmedText } from './records'

/** The client's own commands: an agent's command of the same name could never be reached. */
export const RESERVED_TAVRO_SLASH_NAMES: ReadonlySet<string> = new Set(['help', 'new', 'permission', 'skill'])

/** The name when it can be typed after a slash as one word, else the empty text. */
export const validRuntimeCommandName = (name: unknown) =>
  /^[^\s/]\S*$/.test(asText(name)) ? asText(name) : ''

/** The composer's text after the command was chosen. A blank at the end invites the input that the command takes. */
export function runtimeCommandComposerText({ name, input_hint }: RuntimeCommand): string {
  if (!validRuntimeCommandName(name)) return ''
  return trimmedText(input_hint) ? `/${name} ` : `/${name}`
}

export function visibleRuntimeCommands(commands: readonly RuntimeCommand[], query: string): RuntimeCommand[] {
  const wanted = query.trim().toLowerCase()
  const seen = new Set<string>()
  return commands.flatMap((command) => {
    const name = validRuntimeCommandName(command.name)
    if (!name || RESERVED_TAVRO_SLASH_NAMES.has(name.toLowerCase()) || seen.has(name)) return []
    seen.add(name)
    const description = trimmedText(command.description)
    if (!`${name} ${description}`.toLowerCase().includes(wanted)) return []
    return {
      ...command,
      description: description || undefined,
      input_hint: trimmedText(command.input_hint) || undefined,
    }
  })
}

/** The composer texts that the page handles itself instead of sending them. */
export function composerLocalQuickActionID(
  text: string,
  isExternalAgent: boolean,
  planModeSupported = false,
  goalShortcutSupported = false,
): 'goal' | 'plan' | 'model' | '' {
  const command = text.trim().toLowerCase()
  if (command === '/goal' && goalShortcutSupported) return 'goal'
  if (command === '/plan' && planModeSupported) return 'plan'
  return !isExternalAgent && (command === '/model' || command === '/models') ? 'model' : ''
}
