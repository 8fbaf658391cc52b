import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import * as popovers from './index'

enableAutoUnmount(afterEach)
beforeEach(() => {
  vi.useFakeTimers()
})

// The toolkit loads its panels when the first one opens. Here they are loaded before the clock is stopped.
beforeAll(async () => {
  const first = mount({
    components: { ...popovers },
    template: '<Popover default-open><PopoverContent /></Popover>',
  })
  await vi.waitFor(() => expect(document.querySelector('[data-slot=popover-content]')).not.toBeNull())
  first.unmount()
})

describe('HoverCard', () => {
  const card = () => document.querySelector('[data-slot=hover-card-content]')

  async function hoverCard() {
    const wrapper = mount(
      {
        components: { ...popovers },
        template: `<HoverCard><HoverCardTrigger><i>?</i></HoverCardTrigger><HoverCardContent>Why</HoverCardContent></HoverCard>`,
      },
      { attachTo: document.body },
    )
    const trigger = wrapper.find('[data-slot=hover-card-trigger]')
    const pass = async (milliseconds: number) => {
      vi.advanceTimersByTime(milliseconds)
      await flushPromises()
    }
    return { wrapper, trigger, pass }
  }

  it('opens when the pointer rests, and waits for it to cross over', async () => {
    const { trigger, pass } = await hoverCard()
    await trigger.trigger('pointerenter')
    await pass(149)
    expect(card()).toBeNull()
    await pass(1)
    expect(card()!.textContent).toBe('Why')
    expect(card()!.getAttribute('role')).not.toBe('dialog')

    await trigger.trigger('pointerleave')
    await pass(119)
    card()!.dispatchEvent(new Event('pointerenter'))
    await pass(1000)
    expect(card()!.getAttribute('data-state')).toBe('open')
    card()!.dispatchEvent(new Event('pointerleave'))
    await pass(120)
    expect(card()?.getAttribute('data-state') ?? 'closed').toBe('closed')
  })

  it('forgets its timers when it is removed', async () => {
    const { wrapper, trigger } = await hoverCard()
    await trigger.trigger('pointerenter')
    wrapper.unmount()
    expect(vi.getTimerCount()).toBe(0)
  })

  it('says where its parts belong', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    expect(() => mount(popovers.HoverCardTrigger)).toThrow('HoverCard parts must be used inside <HoverCard>')
  })
})

describe('ConfirmPopover', () => {
  const panel = () => document.querySelector('[data-slot=popover-content]')

  async function open(props: Record<string, string>, content = '') {
    const wrapper = mount(popovers.ConfirmPopover, {
      props: { confirmText: 'Yes', cancelText: 'No', ...props },
      slots: { trigger: '<button>Ask</button>', ...(content && { default: content }) },
      attachTo: document.body,
    })
    await wrapper.find('button').trigger('click')
    await flushPromises()
    return wrapper
  }

  it.each([
    [{ message: 'Sure?' }, '', 'Sure?'],
    [{ title: 'Remove?', message: 'Forever.' }, '', 'Remove?Forever.'],
    [{ title: 'Remove?' }, '', 'Remove?'],
    [{}, '<b>Really?</b>', 'Really?'],
    [{ title: 'Remove?', message: 'unused' }, '<b>Richer</b>', 'Remove?Richer'],
  ])('with %j and content %j says %s', async (props, content, text) => {
    await open(props as Record<string, string>, content)
    expect(
      panel()!
        .textContent!.replace(/\s*No\s*Yes\s*$/, '')
        .replaceAll(/\s+/g, ''),
    ).toBe(text)
  })

  it('closes as it confirms', async () => {
    const wrapper = await open({ message: 'Sure?' })
    const [, yes] = panel()!.querySelectorAll('button')
    yes!.click()
    await flushPromises()
    expect(wrapper.emitted('confirm')).toHaveLength(1)
    expect(panel()?.getAttribute('data-state') ?? 'closed').toBe('closed')
  })
})
