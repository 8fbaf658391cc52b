/** The words for a reply that failed: the same whether it fails now or is read from the history. */
import type { ErrorDetails, UIMessage } from '@/store/chat/types'

type Translate = (key: string, parameters: Record<string, unknown>) => string
type HasText = (key: string) => boolean

/** The server's own text shows only where there is no code for it. */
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
