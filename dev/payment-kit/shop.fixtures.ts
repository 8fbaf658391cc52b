/** The real payment dialogs and the stand-in's real billing routes, joined by a connection that the test controls. */
import { PiniaColada } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { mount } from '@vue/test-utils'
import { promiseTimeout } from '@vueuse/core'
import { createPinia, disposePinia } from 'pinia'
import { vi } from 'vitest'
import { type Component, h, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n, i18nReady } from '@/i18n'
import { currentTeamId, setupApiClient } from '@/lib/api-client'
import { DesktopShellKey } from '@/lib/desktop-shell'
import CheckoutReturn from '@/pages/billing/checkout-return/index.vue'
import { BILLING_CHECKOUT_RETURN_PATH } from '@/utils/payment-return'
import type { Call } from '../server/core/call'
import { Failure, failureBody } from '../server/core/failure'
import type { Handler } from '../server/core/route'
import { Router } from '../server/core/router'
import type { State } from '../server/core/state'
import paymentMethods from '../server/routes/billing/payment-methods'
import plans from '../server/routes/billing/plans'
import provider from '../server/routes/billing/provider'
import subscriptions from '../server/routes/billing/subscriptions'
import wallet from '../server/routes/billing/wallet'
import { allBooks, newCard, seedBooks, type Situation } from '../server/world/billing'
import type { Currency } from '../server/world/billing/catalog'
import { newTeam, teams } from '../server/world/teams'

/** What happens to one request. With `lost`, the server does the work, but its answer never arrives. */
export type Fate = { delayMs?: number; outcome?: 'unsent' | 'lost' | number }

const routes = new Router()
for (const family of [paymentMethods, plans, ...provider, subscriptions, wallet]) routes.add('', family)

const user = { id: 'owner' }
let shops = 0

/** Replaces the server's own `State`, whose timers and signals are Node's and not the test's. */
function createState() {
  const slices = new Map<string, unknown>()
  const state = {
    slice: (name: string) => slices.get(name) ?? slices.set(name, new Map()).get(name),
    after: (ms: number, work: () => void) => setTimeout(work, ms),
  }
  return state as unknown as State
}

function answer(state: State, { method, url, headers }: Request, text: string): Response {
  const address = new URL(url)
  const team = teams(state).get(headers.get('X-Team-Id') ?? '')
  const match = routes.match(method, address.pathname)
  const body = () => JSON.parse(text || '{}') as unknown
  const call = { state, team, user, url: address, query: address.searchParams, params: match?.params, body }
  try {
    if (!match) throw new Failure(404, 'NOT_FOUND')
    return Response.json((match.route.handler as Handler)(call as unknown as Call))
  } catch (error) {
    if (!(error instanceof Failure)) throw error
    return Response.json(failureBody(error, 'control', 'request'), { status: error.status })
  }
}

/** Two teams with the same books; the first is the current one. Call it under fake timers. */
export async function openShop(situation: Situation, currency: Currency, cards?: string[]) {
  await i18nReady
  const state = createState()
  const [own, other] = ['own', 'other'].map((name) => {
    const team = newTeam(`${name}-${++shops}`, name, name, user.id)
    const books = seedBooks(situation, currency)
    if (cards) books.cards = cards.map((last4) => newCard(last4))
    teams(state).set(team.id, team)
    allBooks(state).set(team.id, books)
    return { team, books }
  })
  const line = { fateOf: (_call: string): Fate => ({}) }

  async function fetch(input: RequestInfo | URL, init?: RequestInit) {
    const request = input instanceof Request ? input : new Request(new URL(input, location.origin), init)
    const text = typeof init?.body === 'string' ? init.body : ''
    const { delayMs = 0, outcome } = line.fateOf(`${request.method} ${new URL(request.url).pathname}`)
    await promiseTimeout(delayMs / 2)
    if (typeof outcome === 'number') return Response.json({}, { status: outcome })
    const response = outcome === 'unsent' ? undefined : answer(state, request, text)
    await promiseTimeout(delayMs / 2)
    if (!response || outcome === 'lost') throw new TypeError('Failed to fetch')
    return response
  }
  vi.stubGlobal('fetch', fetch)
  setupApiClient({ baseUrl: `${location.origin}/api/tavro`, fetch })
  currentTeamId.value = own!.team.id

  /** What the user was told: the tone of each toast, and the dialog's events. */
  const said: string[] = []
  for (const tone of ['success', 'info', 'error'] as const) {
    vi.spyOn(toast, tone).mockImplementation(() => String(said.push(tone)))
  }

  /** The hosted pages that have opened beside the window, as on the desktop. */
  const outside: string[] = []
  vi.spyOn(location, 'assign').mockImplementation((url) => void outside.push(String(url)))

  const open = ref(false)
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:rest(.*)', component: {} }],
  })
  const pinia = createPinia()
  let unmount = () => {}

  return {
    own: own!,
    other: other!,
    line,
    said,
    open,
    router,
    outside,
    /** Reads for the own team, without the controlled connection. */
    async read<Answer>(path: string) {
      const request = new Request(`${location.origin}/api/v1${path}`, {
        headers: { 'X-Team-Id': own!.team.id },
      })
      return (await answer(state, request, '').json()) as Answer
    },
    /** Enters a card on a hosted page. True when it was accepted. */
    async payOutside(url: string, card: string): Promise<boolean> {
      const secret = new URL(url).searchParams.get('secret')
      const request = new Request(`${location.origin}/api/v1/stand-in-provider/confirm`, { method: 'POST' })
      const { decline_code } = await answer(state, request, JSON.stringify({ secret, card })).json()
      return !decline_code
    },
    show(dialog: Component, props: object) {
      const model = () =>
        'open' in Object(Reflect.get(dialog, 'props'))
          ? { open: open.value, 'onUpdate:open': (value: boolean) => (open.value = value) }
          : {}
      const isBack = () => router.currentRoute.value.path === BILLING_CHECKOUT_RETURN_PATH
      const wrapper = mount(() => (isBack() ? h(CheckoutReturn) : h(dialog, { ...props, ...model() })), {
        attachTo: document.body,
        global: {
          plugins: [pinia, PiniaColada, i18n, router],
          provide: { [DesktopShellKey as symbol]: true },
        },
      })
      unmount = () => wrapper.unmount()
    },
    close() {
      unmount()
      // Its stores listen to the window, and what they keep would have the next shop ask about this one's payments.
      disposePinia(pinia)
      localStorage.clear()
      window.dispatchEvent(new StorageEvent('storage', { storageArea: localStorage }))
      vi.clearAllTimers()
      vi.unstubAllGlobals()
      document.body.replaceChildren()
    },
  }
}

export const find = <Found extends HTMLElement = HTMLButtonElement>(selector: string) =>
  document.querySelector<Found>(selector)

export const wait = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

export async function click(selector: string, thenWaitMs = 0) {
  find(selector)?.click()
  await wait(thenWaitMs)
}

export async function fill(selector: string, text: string) {
  const field = find<HTMLInputElement>(selector)
  if (!field || field.disabled) return
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
  await wait()
}

/** Types key by key into whatever has the focus by then, in place of what the field held. */
export async function type(selector: string, text: string, pauseMs: () => number) {
  const field = find<HTMLInputElement>(selector)
  if (!field || field.disabled) return
  field.focus()
  field.select()
  for (const data of text) {
    const target = document.activeElement
    if (!(target instanceof HTMLInputElement) || target.disabled) return
    target.setRangeText(data, target.selectionStart ?? 0, target.selectionEnd ?? 0, 'end')
    target.dispatchEvent(new InputEvent('input', { bubbles: true, data, inputType: 'insertText' }))
    await wait(pauseMs())
  }
}
