import { oneOf } from '@/utils/one-of'

export const MERMAID_THEMES = ['auto', 'default', 'dark', 'forest', 'neutral'] as const
export type MermaidTheme = (typeof MERMAID_THEMES)[number]

export const isMermaidTheme = oneOf(MERMAID_THEMES)

export const resolveMermaidIsDark = (theme: MermaidTheme, pageIsDark: boolean) =>
  theme === 'auto' ? pageIsDark : theme === 'dark'

/** Names the theme in the diagram itself, unless its author has already chosen one there. */
export function applyMermaidThemeToSource(source: string, theme: MermaidTheme): string {
  if (theme === 'auto' || source.trimStart().startsWith('%%{')) return source
  return `%%{init: ${JSON.stringify({ theme })}}%%\n${source}`
}
