/*
 * Compares the connect command with the expected text for different systems, and checks how local
 * servers and host systems are recognised.
 */
import { expect, it } from 'vitest'
import { buildRuntimeConnectCommand, detectRuntimeHostPlatform, isInsecureLocalhost } from './connect-command'

const PACKAGE = '@tavroai/cloud-runtime'

it('installs, enrols and starts', () => {
  const credential = { key: ' k1 ', team_id: 't1' }
  const chain =
    'npm install -g @tavroai/cloud-runtime@latest && tavro-cloud-runtime enroll --server https://a.test --key k1 --team-id t1 --replace && tavro-cloud-runtime service install && tavro-cloud-runtime service start'
  expect(buildRuntimeConnectCommand('https://a.test', credential, PACKAGE, 'replace', 'linux')).toBe(chain)
  expect(buildRuntimeConnectCommand('https://a.test', credential, PACKAGE, 'replace', 'windows')).toBe(
    `cmd /c "${chain}"`,
  )
  expect(buildRuntimeConnectCommand('http://[::1]:80', { key: 'k', team_id: ' ' }, 'other')).toContain(
    "tavro-runtime enroll --server 'http://[::1]:80' --key k --insecure-localhost &&",
  )
  expect(buildRuntimeConnectCommand('https://a.test', { key: ' ' })).toBe('')
})

// Quotes keep such a key a single word in a POSIX shell. On Windows each of these keys has a
// forbidden character, so the command is empty.
it.each(['a&calc', '$(id)', 'a b', '%PATH%;', 'a"b'])('never lets the key %s run', (key) => {
  expect(buildRuntimeConnectCommand('https://a.test', { key })).toContain(`--key '${key}' &&`)
  expect(buildRuntimeConnectCommand('https://a.test', { key }, PACKAGE, 'connect', 'windows')).toBe('')
})

it('knows a local server and the system it runs on', () => {
  // Only plain http counts, and the whole host name must match.
  const addresses = ['http://localhost:1', 'https://localhost', 'http://localhost.test', '']
  expect(addresses.map(isInsecureLocalhost)).toEqual([true, false, false, false])
  expect(['Windows NT', 'X11; Linux', 'Linux; Android'].map(detectRuntimeHostPlatform)).toEqual([
    'windows',
    'linux',
    'macos',
  ])
})
