/*
 * Mounts the icon for different channel names and checks which of three forms it takes: a logo,
 * the product's picture or a written label. In each form the size and the caller's attributes must
 * reach the drawn element.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import ChannelIcon from './index.vue'

const draw = (channel: string, size?: string | number) =>
  mount(ChannelIcon, { props: { channel, size }, attrs: { 'aria-hidden': 'true', style: 'opacity: 0.5' } })

it('finds a logo however the server writes the channel', () => {
  const logo = draw(' Telegram ', 16).get('svg')
  expect(logo.attributes()).toMatchObject({ width: '16', height: '16', 'aria-hidden': 'true' })
  expect(logo.attributes('style')).toContain('overflow: visible')
  expect(logo.attributes('style')).toContain('opacity: 0.5')
  expect(draw('weixin').html()).toBe(draw('wechat').html())
})

it('shows the product for its own web channel', () => {
  const picture = draw('Web', 20).get('img')
  expect(picture.attributes()).toMatchObject({ src: '/logo.svg', alt: 'Tavro', 'aria-hidden': 'true' })
  expect(picture.attributes('style')).toContain('width: 20px; height: 20px')
})

// Every plain object inherits a `constructor`, so a careless lookup by channel name would find
// something there.
it.each(['google-chat', 'constructor', ''])('writes a label for %j, which has no logo', (channel) => {
  const label = draw(channel, 16).get('span')
  // The object's own `constructor` hides the inherited one, and the empty channel falls through to
  // an empty label.
  expect(label.text()).toBe({ 'google-chat': 'GC', constructor: 'CO' }[channel] ?? '')
  expect(label.attributes('style')).toContain('font-size: 16px')
  expect(label.attributes('aria-hidden')).toBe('true')
})
