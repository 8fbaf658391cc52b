import { bundledThemesInfo } from 'shiki/themes'

export type ShikiThemeVariant = 'light' | 'dark'
export type ShikiThemeInfo = { id: string; displayName: string; type: ShikiThemeVariant }

const themes = new Map(
  bundledThemesInfo.map(({ id, displayName, type }): [string, ShikiThemeInfo] => [
    id,
    { id, displayName, type },
  ]),
)

export const listBundledShikiThemes = (): ShikiThemeInfo[] => [...themes.values()]

/** A theme that doesn't fit the variant counts as unknown: a dark one is unreadable in the light half of the pair. */
export const normalizeShikiTheme = (value: unknown, variant: ShikiThemeVariant): string =>
  typeof value === 'string' && themes.get(value)?.type === variant ? value : `github-${variant}`
