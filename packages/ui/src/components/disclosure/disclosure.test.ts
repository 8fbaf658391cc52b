import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import {
  Accordion,
  AccordionContent,
  AccordionItem,
  AccordionTrigger,
  AutoHeight,
  Avatar,
  AvatarFallback,
  Checkbox,
} from './index'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('follows the height of its content, moving only after it was first shown', async () => {
  let resized = () => {}
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(callback: () => void) {
        resized = callback
      }
      observe() {}
      disconnect() {}
    },
  )
  const frames: (() => void)[] = []
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => frames.push(callback))
  const size = vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(40)
  const boxes = vi.spyOn(HTMLElement.prototype, 'getClientRects')
  boxes.mockReturnValue([{}] as unknown as DOMRectList)

  const box = mount(AutoHeight)
  await nextTick()
  expect(box.attributes('style')).toContain('height: 40px')
  expect(box.classes()).not.toContain('transition-[height]')

  frames.forEach((frame) => frame())
  size.mockReturnValue(90)
  resized()
  await nextTick()
  expect(box.attributes('style')).toContain('height: 90px')
  expect(box.classes()).toContain('transition-[height]')

  boxes.mockReturnValue([] as unknown as DOMRectList)
  size.mockReturnValue(0)
  resized()
  await nextTick()
  expect(box.attributes('style')).toContain('height: 90px')
})

it.each([
  [undefined, 0],
  [0, 0],
  [600, 600],
])('shows the fallback of an avatar after a delay of %s', async (delayMs, shownAfter) => {
  vi.useFakeTimers()
  const avatar = mount({
    components: { Avatar, AvatarFallback },
    data: () => ({ delayMs }),
    template: '<Avatar><AvatarFallback :delay-ms="delayMs">EK</AvatarFallback></Avatar>',
  })
  if (shownAfter) {
    await vi.advanceTimersByTimeAsync(shownAfter - 1)
    expect(avatar.text()).toBe('')
    await vi.advanceTimersByTimeAsync(1)
  }
  expect(avatar.text()).toBe('EK')
})

it('speaks the values that the caller gave a checkbox', async () => {
  const value = ref<unknown>('off')
  const field = mount({
    components: { Checkbox },
    setup: () => ({ value }),
    template: '<Checkbox v-model="value" true-value="on" false-value="off" />',
  })
  const box = field.get('[role=checkbox]')
  await box.trigger('click')
  expect(value.value).toBe('on')
  expect(box.attributes('aria-checked')).toBe('true')
  await box.trigger('click')
  expect(value.value).toBe('off')
})

function questions(attributes: string) {
  return mount({
    components: { Accordion, AccordionContent, AccordionItem, AccordionTrigger },
    template: `<Accordion ${attributes}><AccordionItem v-for="name in ['a', 'b']" :key="name" :value="name">
      <AccordionTrigger>{{ name }}</AccordionTrigger>
      <AccordionContent class="inner">Answer {{ name }}</AccordionContent>
    </AccordionItem></Accordion>`,
  })
}

it.each([
  ['type="single" default-value="a"', ['a'], ['b']],
  ['type="single" collapsible default-value="a"', [], ['b']],
  ['type="multiple" :default-value="[\'a\']"', [], ['b']],
  ['type="multiple"', ['a'], ['a', 'b']],
])('opens and closes items of an accordion: %s', async (attributes, afterFirst, afterSecond) => {
  const accordion = questions(attributes)
  const [first, second] = accordion.findAll('button')
  const open = () => accordion.findAll('button[data-state=open]').map((trigger) => trigger.text())
  await first!.trigger('click')
  expect(open()).toEqual(afterFirst)
  await second!.trigger('click')
  expect(open()).toEqual(afterSecond)
})

it("puts the caller's class on the box inside the moving one", async () => {
  const accordion = questions('type="single" default-value="a"')
  await nextTick()
  const content = accordion.get('[data-slot=accordion-content]')
  expect(content.classes()).not.toContain('inner')
  expect(content.get('.inner').text()).toBe('Answer a')
  // Closed content leaves the page unless the caller keeps it.
  expect(accordion.text()).not.toContain('Answer b')
})
