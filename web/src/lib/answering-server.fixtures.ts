/** Mounts a component over a server whose answers the test writes down, by "METHOD /path". */
import { PiniaColada } from '@pinia/colada'
import { client } from '@tavro/sdk'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { onTestFinished } from 'vitest'
import type { Component } from 'vue'
import { i18n, i18nReady } from '@/i18n'

/** A number is a refusal with that status; a call that is not listed gets 404. */
export type Answers = Record<string, object | number>

export async function mountWithAnswers(
  component: Component,
  props: Record<string, unknown>,
  answers: Answers,
) {
  const calls: string[] = []
  client.setConfig({
    baseUrl: 'http://server.test',
    async fetch(input) {
      const { method, url } = input as Request
      const call = `${method} ${new URL(url).pathname}`
      calls.push(call)
      const answer = (await answers[call]) ?? 404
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
  return { wrapper, calls }
}
