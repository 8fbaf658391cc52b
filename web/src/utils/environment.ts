import { useMediaQuery } from '@vueuse/core'

export type OsFamily = 'android' | 'ios' | 'mac' | 'windows' | 'linux' | 'unknown'
export type PlatformIdentity = { platform?: string; userAgent?: string }

export const COMPACT_SHELL_MEDIA = '(width < 768px)'
export const COARSE_POINTER_MEDIA = '(pointer: coarse)'
export const TOUCH_POINTER_MEDIA = '(hover: none) and (pointer: coarse)'
export const REDUCED_MOTION_MEDIA = '(prefers-reduced-motion: reduce)'

// Android agents also say Linux, iPhone agents also say Mac OS X, and "darwin" holds "win": the order matters.
const OS_MARKS: [RegExp, OsFamily][] = [
  [/android/i, 'android'],
  [/iphone|ipad|ipod/i, 'ios'],
  [/mac/i, 'mac'],
  [/\bwin/i, 'windows'],
  [/linux/i, 'linux'],
]

export function detectOsFamily(...given: [identity?: PlatformIdentity]): OsFamily {
  const identity = given.length > 0 ? given[0] : currentWindow()?.navigator
  const text = `${identity?.platform ?? ''} ${identity?.userAgent ?? ''}`
  return OS_MARKS.find(([mark]) => mark.test(text))?.[1] ?? 'unknown'
}

export function currentWindow(): Window | undefined {
  return typeof window === 'undefined' ? undefined : window
}

export function matchesMedia(query: string, target = currentWindow()): boolean {
  return typeof target?.matchMedia === 'function' && target.matchMedia(query).matches
}

export const prefersReducedMotion = (target?: Window) => matchesMedia(REDUCED_MOTION_MEDIA, target)

/** Whether the window has room for the single-stack layout only. Says nothing about touch. */
export const useCompactShell = () => useMediaQuery(COMPACT_SHELL_MEDIA)
/** Whether focusing a field would raise a virtual keyboard unasked. */
export const useCoarsePointer = () => useMediaQuery(COARSE_POINTER_MEDIA)
export const useTouchPointer = () => useMediaQuery(TOUCH_POINTER_MEDIA)
export const useReducedMotion = () => useMediaQuery(REDUCED_MOTION_MEDIA)
