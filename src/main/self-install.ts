import type { Platform } from './platform'

/** A launch that the running copy turned away may be an attempt to install over it: then say so. */
export function maybePromptRunningInstall(_platform: Platform) {}

/** True when the user went for the build that suits this computer, and start-up ends. */
export async function maybePromptAppleSiliconBuild(_platform: Platform): Promise<boolean> {
  return false
}

/** True when the application moves into the Applications folder, and start-up ends. */
export async function maybeSelfInstallMacOS(_platform: Platform): Promise<boolean> {
  return false
}
