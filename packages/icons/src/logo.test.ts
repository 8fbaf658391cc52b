/*
 * Mounts logos and checks the split that `logo` keeps: size and caller attributes act on the root
 * `svg`, while the drawing inside stays as it was made. Single logos stand for sizing, attributes
 * and updates. The last two tests walk over all exports of the package index, so a newly exported
 * logo is checked without a new test.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { createApp, h } from 'vue'
import * as logos from '.'

const { AzureColor, Deepgram, Openai } = logos

it.each([
  [undefined, '1em'],
  [18, '18'],
  ['1.25em', '1.25em'],
])('draws size %j as a square of %s', (size, length) => {
  const logo = mount(Openai, { props: { size } })
  expect(logo.attributes()).toMatchObject({ width: length, height: length })
  expect(logo.attributes('size')).toBeUndefined()
})

it('takes what the caller sets on its root, and on nothing inside', async () => {
  const onClick = vi.fn()
  const logo = mount(Openai, {
    attrs: { class: 'wide', fill: 'red', viewBox: '0 0 12 12', 'aria-label': 'OpenAI', onClick },
  })
  expect(logo.attributes()).toMatchObject({
    class: 'wide',
    fill: 'red',
    viewBox: '0 0 12 12',
    'aria-label': 'OpenAI',
  })
  await logo.trigger('click')
  expect(onClick).toHaveBeenCalledOnce()
  expect(logo.element.innerHTML).toBe(mount(Openai).element.innerHTML)
})

it('keeps its shapes when size or attributes change', async () => {
  const logo = mount(AzureColor)
  const shape = logo.element.firstElementChild
  await logo.setProps({ size: 32 })
  expect(logo.attributes('width')).toBe('32')
  // `toBe` compares the node itself. It holds because the markup is made once in setup, so a new
  // size leaves `innerHTML` unchanged.
  expect(logo.element.firstElementChild).toBe(shape)
})

it('lets some logos follow only the text colour', () => {
  expect(
    mount(Deepgram, { attrs: { fill: 'red' } })
      .get('path')
      .attributes('fill'),
  ).toBe('currentColor')
})

it('paints every logo with gradients of its own, twice on one page', () => {
  const page = document.createElement('div')
  // Both rounds must live in one app: `useId` counts per app, and separate mounts would start over
  // with the same ids.
  createApp(() => [...Object.values(logos), ...Object.values(logos)].map((logo) => h(logo))).mount(page)
  const drawn = [...page.children]
  const ids = drawn.map((svg) => [...svg.querySelectorAll('[id]')].map(({ id }) => id))
  expect(new Set(ids.flat()).size).toBe(ids.flat().length)
  drawn.forEach((svg, index) => {
    const used = [...svg.innerHTML.matchAll(/url\(#([^)]+)\)/g)].map(([, id]) => id)
    // Equal sorted lists mean that each id is used exactly once, within its own `svg`.
    expect(used.toSorted()).toEqual(ids[index]!.toSorted())
  })
})

it('is made of filled shapes only, whatever the artwork held', () => {
  const shapes = 'path, circle, ellipse, rect'
  const odd = Object.entries(logos).filter(([, logo]) => {
    const svg = mount(logo).element
    const others = svg.querySelector(`:not(${shapes}, defs, linearGradient, radialGradient, stop)`)
    return others || !svg.querySelector(shapes) || / stroke=|NaN|undefined|<title/.test(svg.innerHTML)
  })
  expect(odd.map(([name]) => name)).toEqual([])
})
