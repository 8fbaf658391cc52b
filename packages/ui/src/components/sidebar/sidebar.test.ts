/*
 * Checks the sidebar as a whole: opening and closing by shortcut, the state kept in a cookie, the
 * reach of a collapsed column, the mark on the entry below the pointer, and the sheet. State
 * outlives a single test in the cookie, the globals and the loaded modules, so the hooks clean up
 * after each test and one test loads the modules afresh. Animation frames and hit testing are
 * replaced by fakes, so that a test decides when a frame runs and what lies below the pointer.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import * as sidebar from './index'

enableAutoUnmount(afterEach)
// The expired cookie keeps a column that one test closed from starting closed in another.
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  document.cookie = 'sidebar_state=; max-age=0'
})

function mountColumn(attributes: string, column = '') {
  return mount(
    {
      components: sidebar,
      template: `<SidebarProvider ${attributes}><Sidebar ${column}><button>Chat</button></Sidebar></SidebarProvider>`,
    },
    { attachTo: document.body },
  )
}
/**
 * The event goes to the window itself, so the shortcut has to be heard there, wherever the focus
 * is.
 */
const press = async (key: string, modifiers: KeyboardEventInit) => {
  window.dispatchEvent(new KeyboardEvent('keydown', { key, ...modifiers }))
  await nextTick()
}

describe('SidebarProvider', () => {
  it.each([
    ['b', { ctrlKey: true }, '', 'collapsed'],
    ['b', { metaKey: true }, '', 'collapsed'],
    ['B', { ctrlKey: true, shiftKey: true }, '', 'expanded'],
    ['b', {}, '', 'expanded'],
    ['b', { ctrlKey: true }, 'disable-default-shortcut', 'expanded'],
    // The caller controls `open`, and didn't follow the request.
    ['b', { ctrlKey: true }, ':open="true"', 'expanded'],
  ])('after %s with %j and %j is %s', async (key, modifiers, attributes, state) => {
    // Starting open makes the result telling: "collapsed" means that the shortcut took effect,
    // "expanded" that it was ignored or, with `open` bound, only requested.
    const page = mountColumn(`:default-open="true" ${attributes}`)
    await press(key, modifiers)
    expect(page.get('[data-slot=sidebar]').attributes('data-state')).toBe(state)
  })

  it('starts the next time as it was left', async () => {
    mountColumn(':default-open="true"')
    await press('b', { ctrlKey: true })
    expect(document.cookie).toContain('sidebar_state=false')

    // The cookie is read once when the context module loads, so only a fresh load sees the new
    // value. Provider and column must come from the same load, because each load creates its own
    // injection key.
    vi.resetModules()
    const { Sidebar, SidebarProvider } = await import('./index')
    const page = mount({
      components: { Sidebar, SidebarProvider },
      template: '<SidebarProvider><Sidebar /></SidebarProvider>',
    })
    expect(page.get('[data-slot=sidebar]').attributes('data-state')).toBe('collapsed')
  })

  it("takes its caller's width", () => {
    const page = mountColumn('style="--sidebar-width: 20rem"', 'collapsible="none"')
    expect(page.get('[data-slot=sidebar-wrapper]').attributes('style')).toContain('--sidebar-width: 20rem')
  })
})

it.each([
  ['offcanvas', 'offcanvas', true],
  ['icon', 'icon', false],
])('a column collapsed to %s', async (collapsible, mark, isOutOfReach) => {
  const page = mountColumn(':default-open="false"', `collapsible="${collapsible}"`)
  const column = page.get('[data-slot=sidebar]')
  expect(column.attributes('data-collapsible')).toBe(mark)
  // `inert` on an ancestor covers everything inside, so the search goes upwards from the button.
  // Collapsed to icons, the column must stay usable.
  expect(page.get('button').element.closest('[inert]') !== null).toBe(isOutOfReach)
  await press('b', { ctrlKey: true })
  // The mark tells how the column is collapsed at the moment, so it is cleared when the column
  // opens.
  expect(column.attributes('data-collapsible')).toBe('')
  expect(page.get('button').element.closest('[inert]')).toBeNull()
})

it('says where a column belongs', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Even a column that never collapses needs the context, and the error names the provider to add.
  expect(() => mount(sidebar.Sidebar, { props: { collapsible: 'none' } })).toThrow('SidebarProvider')
})

describe('the entry below the pointer', () => {
  function openList() {
    const frames = new Map<number, () => void>()
    // Ids start at 1: the first request fills an empty map and returns its size. An id of 0 would
    // not do, since the hover code takes 0 to mean that no frame is pending.
    vi.stubGlobal('requestAnimationFrame', (run: () => void) => frames.set(frames.size + 1, run).size)
    vi.stubGlobal('cancelAnimationFrame', (id: number) => frames.delete(id))
    const page = mount(
      {
        components: sidebar,
        template: `<div><SidebarContent><a data-settings-nav-item><b>One</b></a><a data-settings-nav-item>Two</a>
          </SidebarContent><a data-settings-nav-item>Elsewhere</a></div>`,
      },
      { attachTo: document.body },
    )
    const entries = page.findAll('a')
    // The first hit is the `<b>` inside an entry, so the mark has to find its way up to the link.
    const hit = vi.fn<() => Element | null>(() => page.get('b').element)
    document.elementFromPoint = hit
    return {
      page,
      frames,
      content: page.get('[data-slot=sidebar-content]'),
      lieBelow: (index: number) => hit.mockReturnValue(entries[index]!.element),
      runFrames: () => frames.forEach((run) => run()),
      marked: () => [...document.querySelectorAll('[data-pointer-hover]')].map((entry) => entry.textContent),
    }
  }

  it('follows a list that scrolls under a resting pointer, once in a frame', async () => {
    const { content, frames, lieBelow, marked, runFrames } = openList()
    await content.trigger('pointermove')
    expect(marked()).toEqual(['One'])
    lieBelow(1)
    // Sent from a scroller inside, whose events don't bubble.
    for (const _ of [1, 2]) content.get('b').element.dispatchEvent(new Event('scroll'))
    // Two scroll events share one frame, and the mark stays on the old entry until that frame
    // runs.
    expect([frames.size, marked()]).toEqual([1, ['One']])
    runFrames()
    expect(marked()).toEqual(['Two'])
    // The third link matches the selector but lies outside the scrolled content, so the mark goes
    // away instead of moving there.
    lieBelow(2)
    await content.trigger('pointermove')
    expect(marked()).toEqual([])
  })

  it('is none once the pointer or the list has gone', async () => {
    const { content, frames, marked, page, runFrames } = openList()
    await content.trigger('pointermove')
    await content.trigger('scroll')
    // The frame is still pending when the pointer leaves; when it runs, it must not bring the mark
    // back.
    await content.trigger('pointerleave')
    runFrames()
    expect(marked()).toEqual([])

    // `runFrames` leaves its callbacks in the map. Without this, the old frame 1 would remain
    // after unmounting cancels frame 2, and the size would be 1.
    frames.clear()
    await content.trigger('pointermove')
    await content.trigger('scroll')
    page.unmount()
    expect(frames.size).toBe(0)
  })
})

it('names a sheet, and closes it on Escape unless a word is being composed', async () => {
  const onUpdate = vi.fn()
  mount(
    {
      components: sidebar,
      setup: () => ({ onUpdate }),
      template: `<Sheet default-open @update:open="onUpdate"><SheetContent side="left" class="w-72">
        <SheetHeader class="sr-only"><SheetTitle>Navigation</SheetTitle>
        <SheetDescription>Switch bots</SheetDescription></SheetHeader></SheetContent></Sheet>`,
    },
    { attachTo: document.body },
  )
  await nextTick()
  await nextTick()
  const sheet = document.querySelector<HTMLElement>('[data-slot=sheet-content]')!
  const text = (attribute: string) => document.getElementById(sheet.getAttribute(attribute)!)?.textContent
  expect([text('aria-labelledby'), text('aria-describedby')]).toEqual(['Navigation', 'Switch bots'])
  // The caller's `w-72` must replace the other width: with both classes present, the order in the
  // stylesheet would decide.
  expect(sheet.classList).not.toContain('w-3/4')
  expect(sheet.querySelector('[aria-label=Close]')!.parentElement).toBe(sheet)
  expect(document.querySelector('[data-slot=sheet-overlay]')).not.toBeNull()

  // Escape during composition belongs to the input method. The count adds up over both rounds: 0
  // after the composing key, 1 after the plain one.
  for (const isComposing of [true, false]) {
    const escape = { key: 'Escape', isComposing, bubbles: true, cancelable: true }
    sheet.dispatchEvent(new KeyboardEvent('keydown', escape))
    await nextTick()
    expect(onUpdate).toHaveBeenCalledTimes(isComposing ? 0 : 1)
  }
})
