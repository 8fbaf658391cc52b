import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import * as menus from './index'
import { MenuScrollArea, useSubmenuAlignment, type SubmenuAlignment } from './index'

afterEach(() => {
  document.body.replaceChildren()
})
enableAutoUnmount(afterEach)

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

const bots = (kind: string) => `<${kind}MenuContent>
    <${kind}MenuItem v-for="name in ['Tides Wismar', 'Tides Tokyo']" :key="name" @select="chosen.push(name)">{{
      name
    }}</${kind}MenuItem>
  </${kind}MenuContent>`

describe.each([
  ['menu', `<DropdownMenu default-open><DropdownMenuTrigger />${bots('Dropdown')}</DropdownMenu>`],
  [
    'submenu',
    `<DropdownMenu default-open><DropdownMenuTrigger /><DropdownMenuContent><DropdownMenuSub>
      <DropdownMenuSubTrigger id="more" />${bots('Dropdown').replaceAll('MenuContent', 'MenuSubContent')}
    </DropdownMenuSub></DropdownMenuContent></DropdownMenu>`,
  ],
  ['context menu', `<ContextMenu><ContextMenuTrigger id="area" />${bots('Context')}</ContextMenu>`],
])('a %s', (_kind, template) => {
  async function openMenu() {
    const chosen: string[] = []
    mount({ components: { ...menus }, data: () => ({ chosen }), template }, { attachTo: document.body })
    document.getElementById('area')?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))
    await flushPromises()
    document.getElementById('more')?.click()
    const row = (name: string) =>
      [...document.querySelectorAll<HTMLElement>('[role=menuitem]')].find(
        ({ textContent }) => textContent === name,
      )
    await vi.waitFor(() => expect(row('Tides Tokyo')).toBeTruthy())
    row('Tides Wismar')!.focus()
    return { chosen, row }
  }

  async function press(...keys: string[]) {
    for (const key of keys) {
      const init = { key, code: key === ' ' ? 'Space' : '', bubbles: true, cancelable: true }
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', init))
    }
    await flushPromises()
  }

  it('finds a name of two words', async () => {
    const { chosen, row } = await openMenu()
    await press(...'tides tokyo')
    expect(document.activeElement).toBe(row('Tides Tokyo'))
    expect(chosen).toEqual([])
  })

  it('chooses nothing more while it fades out', async () => {
    document.body.innerHTML = '<style>[data-state=closed] { animation-name: exit }</style>'
    const { chosen, row } = await openMenu()
    await press('Enter')
    expect(document.activeElement).toBe(row('Tides Wismar'))
    await press(...'tides t', 'Enter')
    expect(chosen).toEqual(['Tides Wismar'])
  })
})
