import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { i18n } from '@/i18n'
import { useProviderSignIn } from './useProviderSignIn'
import { type SignIn, useSignIn } from './useSignIn'

afterEach(() => vi.unstubAllGlobals())

it('can be used by somebody who stays because of unsaved files', () => {
  const navigation = new EventTarget()
  vi.stubGlobal('navigation', navigation)
  vi.spyOn(window.location, 'assign').mockImplementation(() => {})
  const component = { render: () => null }
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:page*', component }] })
  let signIn!: SignIn
  const Page = defineComponent(() => {
    signIn = useSignIn()
    useProviderSignIn(signIn).onOAuthSignIn('GOOGLE')
    return () => null
  })
  mount(Page, { global: { plugins: [createPinia(), i18n, router] } })
  expect(signIn.busy.value).toBe(true)
  navigation.dispatchEvent(new Event('navigateerror'))
  expect(signIn.busy.value).toBe(false)
})
