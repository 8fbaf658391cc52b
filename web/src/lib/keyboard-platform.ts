import { detectOsFamily } from '@/utils/environment'
import type { KeyboardPlatform } from '@shared/keyboard-combo'

export function detectPlatform(): KeyboardPlatform {
  const family = detectOsFamily()
  if (family === 'mac' || family === 'ios') return 'mac'
  return family === 'windows' ? 'win' : 'linux'
}
