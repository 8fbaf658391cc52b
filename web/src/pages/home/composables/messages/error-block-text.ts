/** The words for a reply that failed: the same whether it fails now or is read from the history. */
import type { ErrorDetails, UIMessage } from '@/store/chat/types'
import { trimmedText } from '@/utils/records'
import type { Translate } from '@/utils/translate'

type HasText = (key: string) => boolean

/** The text of an error. Only one without a code shows what the server wrote. */
export function errorBlockText(
  { code, content = '', args }: ErrorDetails,
  t: Translate,
  te: HasText,
): string {
  const key = code?.trim()
  if (!key) return content
  return t(te(`errors.${key}`) ? `errors.${key}` : 'errors.internal', args ?? {})
}

export const isDependencyMissingBlock = (block: UIMessage) =>
  block.type === 'error' && block.code?.trim() === 'agent_dependency_missing'

export function dependencyMissingArgs({ args = {} }: ErrorDetails): Record<string, string> {
  const entries = Object.entries(args).map(([name, value]) => [name, trimmedText(value)] as const)
  return Object.fromEntries(entries.filter(([, value]) => value))
}

/** Only an installation that the server has accepted may be called running. */
export const dependencyInstallationInProgress = (args: Record<string, string>) =>
  !!args.install_task_id || args.operation_in_progress === 'true'

export function dependencyMissingText(block: ErrorDetails, t: Translate, te: HasText): string {
  const args = dependencyMissingArgs(block)
  return args.dep_id && dependencyInstallationInProgress(args)
    ? t('chat.externalAgent.dependencyMissing', args)
    : errorBlockText({ ...block, args }, t, te)
}
