/** Mounts a component over a server whose answers the test writes down, by "METHOD /path". */
import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { onTestFinished } from 'vitest'
import type { Component } from 'vue'
import { i18n, i18nReady } from '@/i18n'
import { setupApiClient } from './api-client'
import { parseJson } from '@/utils/records'

/**
 * A number is a refusal with that status; a call that is not listed gets 404. A function is asked at each call, and a
 * `Response` answers only one.
 */
export type Answers = Record<string, object | number>

export async function mountWithAnswers(
  component: Component,
  props: Record<string, unknown>,
  answers: Answers,
) {
  const calls: string[] = []
  const puts: unknown[] = []
  setupApiClient({
    baseUrl: 'http://server.test',
    async fetch(input) {
      const request = input as Request
      const { method, url } = request
      const call = `${method} ${new URL(url).pathname}`
      calls.push(call)
      if (method === 'PUT') puts.push(parseJson(await request.text()))
      const given = answers[call]
      const answer = (await (given instanceof Function ? given() : given)) ?? 404
      request.signal.throwIfAborted()
      if (answer instanceof Response) return answer
      return typeof answer === 'number' ? Response.json({}, { status: answer }) : Response.json(answer)
    },
  })
  await i18nReady
  const wrapper = mount(component, {
    props,
    attachTo: document.body,
    global: { plugins: [createPinia(), PiniaColada, i18n] },
  })
  onTestFinished(() => wrapper.unmount())
  await flushPromises()
  return { wrapper, calls, puts }
}
