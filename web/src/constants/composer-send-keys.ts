import { oneOf } from '@/utils/one-of'

/** "enter": Enter sends, Shift+Enter breaks the line. "mod-enter": Enter breaks it, with Ctrl or Command it sends. */
export const COMPOSER_SEND_KEYS = ['enter', 'mod-enter'] as const
export type ComposerSendKey = (typeof COMPOSER_SEND_KEYS)[number]

export const isComposerSendKey = oneOf(COMPOSER_SEND_KEYS)
