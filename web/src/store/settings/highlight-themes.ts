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

/** A dark theme in the light half of the pair would be unreadable, so it counts as unknown. */
export const normalizeShikiTheme = (value: unknown, variant: ShikiThemeVariant): string =>
  typeof value === 'string' && themes.get(value)?.type === variant ? value : `github-${variant}`
