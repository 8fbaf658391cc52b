/** Navigates inside the running page, which takes a fraction of the time of loading it anew. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import type { Router } from 'vue-router'
import type { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { botIds } from '../../dev/server/world/bots'
import type { TestServer } from '../support/browser'

type Workbench = ReturnType<typeof useWorkspaceTabsStore>
type Opener = Extract<keyof Workbench, `open${string}`>
/**
 * `_s` is Pinia's internal map from a store's id to the store. It gives access to a store from
 * outside the page's modules.
 */
type Globals = { $router: Router; $pinia: { _s: Map<string, Workbench> } }
type Root = { __vue_app__: { config: { globalProperties: Globals } } }

/**
 * Vue sets `data-v-app` on its container when it mounts, so `evaluate` on this locator waits until
 * `__vue_app__` is there.
 */
const root = (page: Page) => page.locator('#app[data-v-app]')

export const navigate = (page: Page, path: string) =>
  root(page).evaluate(async (app: object, to) => {
    const router = (app as Root).__vue_app__.config.globalProperties.$router
    // Lets the initial navigation end first, since a push in the middle of it would cancel it.
    await router.isReady()
    await router.push(to)
  }, path)

/** Calls the workbench's store, once Atlas's tabs are laid out and the list of bots says what may be opened. */
export async function callWorkbench<Name extends Opener>(
  page: Page,
  name: Name,
  ...args: Parameters<Workbench[Name]>
) {
  // Runs inside the browser and sees nothing but its arguments, so the bot's id has to be passed
  // in. It doesn't wait: on false, the loop below asks again.
  const call = (app: object, given: { name: Opener; args: unknown[]; botId: string }) => {
    const stores = (app as Root).__vue_app__.config.globalProperties.$pinia._s
    const workbench = stores.get('workspace-tabs')
    const chat = stores.get('chat') as { bots: unknown[] } | undefined
    if (!chat?.bots.length) return false
    // A layout that belongs to another bot, or that has no active tab yet, counts as not ready.
    if (!workbench?.ready || workbench.loadedBotId !== given.botId || !workbench.activeId) return false
    // Follows the checks without an `await`, so nothing can change in between. What the method
    // returns is dropped, so a promise isn't waited for.
    Reflect.apply(workbench[given.name], workbench, given.args)
    return true
  }
  // 1000 tries with pauses of 30 ms give the page at least 30 seconds.
  for (let tries = 0; tries < 1000; tries++) {
    if (await root(page).evaluate(call, { name, args, botId: botIds.atlas })) return
    await page.waitForTimeout(30)
  }
  throw new Error(`The workbench never got ready for ${name}`)
}

export const closeAllTabs = (page: Page) =>
  root(page).evaluate((app: object) => {
    const stores = (app as Root).__vue_app__.config.globalProperties.$pinia._s
    const workbench = stores.get('workspace-tabs')!
    workbench.requestCloseTabs(Object.keys(workbench.workbench.tabs))
  })

/** Serves a small site until the window closes, and answers its address. */
export async function serveSite(window: Page) {
  const page = '<html lang="en"><title>Harbour</title><main><h1>Harbour</h1></main></html>'
  const site = createServer((_request, response) =>
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(page),
  )
  // Port 0 has the system pick a free port, so that several sites can run side by side. The port
  // is known only once the server listens.
  await new Promise<void>((listening) => site.listen(0, '127.0.0.1', listening))
  window.once('close', () => {
    // `close` by itself lets open connections live on, and a kept-alive one would hold the server.
    site.closeAllConnections()
    site.close()
  })
  return `localhost:${(site.address() as AddressInfo).port}`
}

export async function control({ url }: TestServer, command: string, args: object = {}) {
  const answer = await fetch(`${url}/__control`, {
    method: 'POST',
    body: JSON.stringify({ do: command, ...args }),
  })
  // `fetch` also resolves for error statuses, so a refused command has to be made an exception
  // here.
  if (!answer.ok) throw new Error(await answer.text())
}
