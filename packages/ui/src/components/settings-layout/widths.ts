export type SettingsWidth = 'narrow' | 'standard' | 'wide' | 'full'

/** The greatest width of a settings column. A name that is not in the table counts as "standard". */
export function settingsWidthClass(width: string = 'standard'): string {
  if (width === 'narrow') return 'max-w-3xl'
  if (width === 'wide') return 'max-w-6xl'
  if (width === 'full') return 'max-w-none'
  return 'max-w-4xl'
}

/** A centred column with the margins that all settings pages share. */
export const settingsColumnClass = 'mx-auto w-full px-4 md:px-6'
