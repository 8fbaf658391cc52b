/** Mounts a part of the chat as a pane would, in English. */
import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import type { Component } from 'vue'
import { createI18n } from 'vue-i18n'
import { createMemoryHistory, createRouter } from 'vue-router'
import bots from '@/i18n/locales/en/bots.json'
import chat from '@/i18n/locales/en/chat.json'
import common from '@/i18n/locales/en/common.json'
import errors from '@/i18n/locales/en/errors.json'
import relayRefusal from '@/i18n/locales/en/relayRefusal.json'
import type { ToolCallBlock } from '@/store/chat/types'

const i18n = createI18n({
  legacy: false,
  locale: 'en',
  messages: { en: { bots, chat, common, errors, relayRefusal } },
})
export const translate = (key: string, parameters: Record<string, unknown> = {}): string =>
  i18n.global.t(key, parameters)

interface ChatMountOptions {
  props: Record<string, unknown>
  provide?: Record<symbol, unknown>
  /** Called for each component that is drawn again. */
  onRedraw?: (element: HTMLElement) => void
}

export function mountInChat(component: Component, { props, provide = {}, onRedraw }: ChatMountOptions) {
  const page: Component = { render: () => null }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', component: page },
      { path: '/bots/:botName', name: 'bot-detail', component: page },
    ],
  })
  const redraws = {
    updated(this: { $el: HTMLElement }) {
      onRedraw?.(this.$el)
    },
  }
  const wrapper = mount(component, {
    props,
    attachTo: document.body,
    global: { plugins: [createPinia(), i18n, router], provide, mixins: [redraws] },
  })
  return Object.assign(wrapper, { router })
}

/** A finished tool call, unless `fields` say otherwise. */
export const toolCall = (toolName: string, fields: Partial<ToolCallBlock> = {}): ToolCallBlock => ({
  id: 1,
  type: 'tool',
  name: toolName,
  toolName,
  input: {},
  result: null,
  running: false,
  done: true,
  ...fields,
})
