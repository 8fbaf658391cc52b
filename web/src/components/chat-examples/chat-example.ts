import type { Locale } from '@/constants/languages'

export type Capability = 'web_search' | 'memory' | 'email' | 'workspace' | 'browser' | 'schedule' | 'channel'
/** What a bot is known to have or to lack. A capability that isn't in it counts as available. */
export type CapabilitySnapshot = Partial<Record<Capability, boolean>>

export type ExampleCategory = 'dev' | 'automation' | 'research' | 'memory' | 'team' | 'writing'
export type ExampleSurface = 'welcome' | 'gallery' | 'onboarding'
export type LocalizedText = Record<Locale, string>

/** A ready-made task that shows what a bot can do. Plain data, since it is kept in the query cache. */
export type ChatExample = {
  id: string
  category: ExampleCategory
  icon: string
  /** Examples with a higher number come first. */
  priority: number
  /** The card names the first of these that is missing. */
  requires: Capability[]
  surfaces: ExampleSurface[]
  title: LocalizedText
  prompt: LocalizedText
}

export type ChatExampleEntry = { example: ChatExample; missing: Capability[] }

/** The tab of a bot's settings on which a capability is switched on. */
export const CAPABILITY_SETTINGS_TAB: Partial<Record<Capability, string>> = {
  web_search: 'general',
  memory: 'memory',
  browser: 'advanced',
  workspace: 'container',
  email: 'apps',
  channel: 'channels',
}

export const localizeText = (text: LocalizedText, locale: string) =>
  text[locale as keyof LocalizedText] ?? text.en
