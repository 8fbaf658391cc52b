import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, describe, expect, it } from 'vitest'
import { nextTick } from 'vue'
import { MenuScrollArea, useSubmenuAlignment, type SubmenuAlignment } from './index'

enableAutoUnmount(afterEach)
afterEach(() => {
  document.body.replaceChildren()
})

/** Gives an element the layout that the test environment doesn't compute. */
function place(element: HTMLElement, top: number, height: number, scale = 1) {
  Object.defineProperties(element, { offsetHeight: { value: height }, offsetWidth: { value: 200 } })
  element.getBoundingClientRect = () => new DOMRect(0, top, 200 * scale, height * scale)
  return element
}

describe('useSubmenuAlignment', () => {
  /** A trigger 100 px below the top of its menu, 34 px high; a submenu whose first row begins 5 px below its top. */
  function submenu({ scale = 1, scrolled = 0, labelled = true, rows = true } = {}) {
    document.body.innerHTML = `<div role="menu"><div id="trigger" role="menuitem"></div></div>
      <div id="panel" role="menu" aria-labelledby="${labelled ? 'trigger' : 'nobody'}">
        <div id="scroller">${rows ? '<div id="row" role="menuitem"></div>' : ''}</div></div>`
    const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
    place(find('[role=menu]'), 50, 300)
    place(find('#trigger'), 150, 34)
    if (rows) place(find('#row'), 400 + (5 - scrolled) * scale, 34, scale)
    find('#scroller').scrollTop = scrolled
    return place(find('#panel'), 400, 200, scale)
  }

  async function align(panel: HTMLElement, mode?: SubmenuAlignment) {
    let result: ReturnType<typeof useSubmenuAlignment>
    mount({
      setup() {
        result = useSubmenuAlignment(() => panel, mode && (() => mode))
        return () => null
      },
    })
    await nextTick()
    expect(result!.ready.value).toBe(true)
    return result!.alignOffset.value
  }

  it.each([
    ['at rest', {}],
    ['in its opening zoom', { scale: 0.95 }],
    ['with a scrolled list', { scrolled: 68 }],
    ['scrolled and zooming', { scale: 0.95, scrolled: 68 }],
  ])('brings the first row level with the trigger %s', async (_case, state) => {
    expect(await align(submenu(state))).toBeCloseTo(-5)
  })

  it('brings the tops of both menus level', async () => {
    expect(await align(submenu(), 'parent-start')).toBe(-100)
  })

  it.each([{ labelled: false }, { rows: false }])(
    'shows the menu anyway when it finds no place: %j',
    async (state) => {
      expect(await align(submenu(state))).toBe(0)
    },
  )
})

it.each([
  [undefined, '-1'],
  [{ tabindex: 0 }, '0'],
])('puts the viewport into the tab order only when asked: %j', (viewportAttrs, tabindex) => {
  const area = mount(MenuScrollArea, { props: { viewportAttrs } })
  expect(area.find('[data-slot=menu-scroll-viewport]').attributes('tabindex')).toBe(tabindex)
})
