/*
 * Mounts the kit's tabs and tables in a document and checks what a user would notice: where the
 * mark of the active tab stands, when it slides, and which key presses reach a clickable row. The
 * tab cases share openTabs, which fakes the layout and hands back readers for the mark's inline
 * style. Fake timers and spies are undone after every test, so no test inherits another's clock or
 * widths.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import * as kit from './index'

enableAutoUnmount(afterEach)
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

describe('the mark of the active tab', () => {
  async function openTabs(variant: string) {
    // Each tab is as wide as its number says, and begins where the one before ends.
    vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockImplementation(function (this: HTMLElement) {
      return Number(this.textContent) * 10
    })
    // Only the tab directly before counts, which is enough for two tabs: the first starts at 0,
    // the second at 40.
    vi.spyOn(HTMLElement.prototype, 'offsetLeft', 'get').mockImplementation(function (this: HTMLElement) {
      return (this.previousElementSibling as HTMLElement | null)?.offsetWidth ?? 0
    })
    const page = mount(
      {
        components: kit,
        props: { tab: String },
        template: `<Tabs :model-value="tab"><TabsList variant="${variant}" aria-label="Numbers">
          <TabsTrigger value="a">4</TabsTrigger><TabsTrigger value="b">7</TabsTrigger></TabsList></Tabs>`,
      },
      { attachTo: document.body, props: { tab: 'a' } },
    )
    // The first tick renders new props, the timer turn lets the observer of data-state report, and
    // the last tick draws the place that sync then wrote.
    const settle = async () => {
      await nextTick()
      await new Promise((resolve) => setTimeout(resolve))
      await nextTick()
    }
    const indicator = page.get<HTMLElement>('[data-variant] > span')
    const state = () => {
      const { translate, width, opacity } = indicator.element.style
      return [parseInt(translate), width, opacity, indicator.attributes('data-motion')]
    }
    return { page, settle, state }
  }

  it.each(['underline', 'pill'])('slides only after a choice in the list: %s', async (variant) => {
    const { page, settle, state } = await openTabs(variant)
    await settle()
    expect(state()).toEqual([0, '40px', '1', 'false'])

    // A change through the prop touches no handler of the list, so the mark jumps to 40 without
    // motion.
    await page.setProps({ tab: 'b' })
    await settle()
    expect(state()).toEqual([40, '70px', '1', 'false'])

    await page.findAll('button')[0]!.trigger('pointerdown')
    await page.setProps({ tab: 'a' })
    await settle()
    expect(state()).toEqual([0, '40px', '1', 'true'])

    // With no active tab the mark only turns invisible; its last place and width stay, so just the
    // opacity is checked.
    await page.setProps({ tab: 'none of them' })
    await settle()
    expect(state()[2]).toBe('0')
  })

  it('stops sliding soon after, and gives way while it is pressed', async () => {
    const { page, state } = await openTabs('pill')
    // Faked only after mounting, but before the first press starts the 320 ms window.
    vi.useFakeTimers()
    const [active, other] = page.findAll('button')
    const scale = () => page.get<HTMLElement>('[data-variant] > span').element.style.scale
    await other!.trigger('pointerdown')
    expect(scale()).toBe('')
    // Pressing the active tab arms the window anew, and no faked time passes before the 319 ms
    // below, so it closes exactly at 320.
    await active!.trigger('pointerdown')
    expect(scale()).toBe('0.97')
    await active!.trigger('pointercancel')
    expect(scale()).toBe('')
    await vi.advanceTimersByTimeAsync(319)
    expect(state()[3]).toBe('true')
    await vi.advanceTimersByTimeAsync(1)
    expect(state()[3]).toBe('false')
    await page.get('[role=tablist]').trigger('keydown', { key: 'ArrowRight' })
    expect(state()[3]).toBe('true')
  })

  it('leaves the name of the list to the element that has the role', async () => {
    const { page } = await openTabs('underline')
    expect(page.get('[aria-label]').attributes('role')).toBe('tablist')
  })
})

it('lets the keyboard press a row that is clicked as a whole', async () => {
  const onClick = vi.fn()
  const table = mount({
    components: kit,
    setup: () => ({ onClick }),
    template: `<Table class="text-body"><TableBody><TableRow interactive @click="onClick">
      <TableCell><a>Open</a></TableCell></TableRow><TableRow /><TableEmpty :colspan="5">None</TableEmpty></TableBody></Table>`,
  })
  const [row, plain] = table.findAll('tr')
  await row!.trigger('keydown', { key: 'Enter' })
  expect(onClick).toHaveBeenCalledTimes(1)
  // This key press bubbles from the link up to the row, which must leave it to the link: the count
  // stays at 1.
  await table.get('a').trigger('keydown', { key: 'Enter' })
  expect(onClick).toHaveBeenCalledTimes(1)
  expect([row!.attributes('tabindex'), plain!.attributes('tabindex')]).toEqual(['0', undefined])
  expect(table.get('table').classes()).not.toContain('text-label')
  expect(table.get('td[colspan]').attributes('colspan')).toBe('5')
})
