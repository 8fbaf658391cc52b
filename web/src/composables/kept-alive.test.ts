/*
 * Puts a page into `KeepAlive`, away and back again, and checks that the first mount doesn't count
 * as a return.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { defineComponent, h, KeepAlive, nextTick, type Ref, ref } from 'vue'
import { onReturn, useIsShown } from './kept-alive'

it('follows a page through its first visit and a return', async () => {
  let isShown!: Readonly<Ref<boolean>>
  let returns = 0
  const Page = defineComponent(() => {
    isShown = useIsShown()
    onReturn(() => (returns += 1))
    return () => h('p')
  })
  const isOpen = ref(true)
  const host = mount(() => h(KeepAlive, null, [isOpen.value ? h(Page) : null]))
  // The hooks run with the rerender, so the values are read a tick after the switch.
  async function show(open: boolean) {
    isOpen.value = open
    await nextTick()
    return { isShown: isShown.value, returns }
  }

  expect(await show(true)).toEqual({ isShown: true, returns: 0 })
  expect(await show(false)).toEqual({ isShown: false, returns: 0 })
  expect(await show(true)).toEqual({ isShown: true, returns: 1 })
  host.unmount()
})
