/** The command that connects a computer to the user's account: it installs the runtime, enrols it and starts it. */
import type { RemoteRuntime } from '@tavro/sdk'
import { detectOsFamily } from '@/utils/environment'
import { trimmedText } from '@/utils/records'
import { quoteShellWord } from '@/utils/shell-words'

export type RuntimeHostPlatform = 'windows' | 'macos' | 'linux'

export const defaultRuntimeNpmPackage = '@tavroai/runtime'

/** The command passes through PowerShell or cmd and then cmd again; no quoting survives both. */
const UNSAFE_ON_WINDOWS = /[\s'"“”„%&|<>^!$`]/

export function runtimeCliBin(npmPackage: string): string {
  return `tavro-${/^@tavroai\/(.+)$/.exec(npmPackage.trim())?.[1] ?? 'runtime'}`
}

export function isInsecureLocalhost(serverUrl: string): boolean {
  if (!URL.canParse(serverUrl)) return false
  const { protocol, hostname } = new URL(serverUrl)
  return protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(hostname)
}

export function detectRuntimeHostPlatform(userAgent?: string): RuntimeHostPlatform {
  const family = userAgent === undefined ? detectOsFamily() : detectOsFamily({ userAgent })
  return family === 'windows' || family === 'linux' ? family : 'macos'
}

/** The command, or an empty text without a key or when a value from the server could run as a command of its own. */
export function buildRuntimeConnectCommand(
  serverUrl: string,
  credential: Pick<RemoteRuntime, 'key' | 'team_id'> | undefined,
  npmPackage = defaultRuntimeNpmPackage,
  mode: 'connect' | 'replace' = 'connect',
  platform: RuntimeHostPlatform = 'macos',
): string {
  const key = trimmedText(credential?.key)
  if (!key) return ''
  const program = runtimeCliBin(npmPackage)
  const teamId = trimmedText(credential?.team_id)
  const words = [program, 'enroll', '--server', serverUrl, '--key', key]
  if (teamId) words.push('--team-id', teamId)
  if (isInsecureLocalhost(serverUrl)) words.push('--insecure-localhost')
  if (mode === 'replace') words.push('--replace')

  const isWindows = platform === 'windows'
  if (isWindows && words.some((word) => UNSAFE_ON_WINDOWS.test(word))) return ''
  const chain = [
    `npm install -g ${npmPackage}@latest`,
    (isWindows ? words : words.map(quoteShellWord)).join(' '),
    `${program} service install`,
    `${program} service start`,
  ].join(' && ')
  return isWindows ? `cmd /c "${chain}"` : chain
}
