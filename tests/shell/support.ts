/** Starts a shell for one test file: with its own user data, page and server, and without a display. */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { startShell } from '../../src/main/start-shell'
import type { Platform } from '../../src/main/platform'
import { createChromiumPlatform } from '../../src/main/platform/chromium'

const BRIDGE = join(import.meta.dirname, '../../dist/shell/bridge.js')

export function temporaryFolder() {
  return mkdtempSync(join(tmpdir(), 'tavro-test-'))
}

export type Answer = (request: IncomingMessage, response: ServerResponse) => void

/** Starts a server that answers each path as the test says. */
export async function startApiServer(answers: Record<string, Answer> = {}) {
  const requests: IncomingMessage[] = []
  const server = createServer((request, response) => {
    requests.push(request)
    const answer = answers[new URL(request.url ?? '', 'http://server').pathname]
    if (answer) answer(request, response)
    else response.writeHead(404).end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    answers,
    /** The requests that arrived, in order. */
    requests,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}

export interface TestShellOptions {
  serverUrl: string
  /** File name to content, or the folder of a built page; a plain page when there is none. */
  page?: Record<string, string> | string
  userDataFolder?: string
  updateFeedUrl?: string
  /** Abilities of this desktop that the others in the tests lack. */
  abilities?: (platform: Platform) => Partial<Platform>
}

/** Starts the shell in this process and waits until its page has loaded. */
export async function startTestShell({
  serverUrl,
  page: files,
  userDataFolder,
  updateFeedUrl,
  abilities,
}: TestShellOptions) {
  const folder = temporaryFolder()
  const userData = userDataFolder ?? join(folder, 'user')
  mkdirSync(userData, { recursive: true })
  const rendererDir = typeof files === 'string' ? files : join(folder, 'page')
  if (typeof files !== 'string') {
    mkdirSync(rendererDir)
    for (const [name, content] of Object.entries(files ?? { 'index.html': '<title>Page</title>' })) {
      writeFileSync(join(rendererDir, name), content)
    }
  }
  let exit: (code: number) => void = () => {}
  const ended = new Promise<number>((resolve) => (exit = resolve))
  const platform = createChromiumPlatform({
    version: '1.2.3',
    bridge: readFileSync(BRIDGE, 'utf8'),
    argv: [],
    userDataFolder: userData,
    headless: true,
    exit,
  })
  const opened: string[] = []
  platform.openExternal = async (url) => void opened.push(url)
  Object.assign(platform, abilities?.(platform))
  await startShell(platform, {
    rendererDir,
    buildBaseUrl: '',
    updateFeedUrl,
    environment: { TAVRO_DESKTOP_BASE_URL: serverUrl },
    argv: [],
  })
  const page = platform.windows()[0]?.page as Page
  await page.waitForURL(`${platform.pageOrigin}/`)
  return {
    platform,
    page,
    /** The addresses that were opened in the system's own programs. */
    opened,
    userData,
    /** The exit code, once the shell has ended. */
    ended,
    async close() {
      platform.quit()
      await ended
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
