/*
 * Mounts the Markdown renderer with its shared components and checks the page that comes out,
 * including what clicks, pointer events and streamed updates do to it. The SDK's icon request, the
 * error toast and the workbench store are mocks, while the rest of those two packages stays real.
 * Components are registered once under the id "test", which every text drawn by the helper uses.
 * Texts are attached to the document body and mostly stay there, so lookups go through the mounted
 * text unless something is drawn outside it.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { defineComponent, h, nextTick } from 'vue'
import { createI18n } from 'vue-i18n'
import errors from '@/i18n/locales/en/errors.json'
import MdImage from './md-image.vue'
import MarkdownRender from './renderer/markdown-render'
import { registerSharedMarkdownComponents, textNodeRouter } from './shared-components'

/**
 * Mock factories are moved above the imports, so the functions they use have to be hoisted as
 * well.
 */
const getSiteIcon = vi.hoisted(() => vi.fn())
vi.mock('@tavro/sdk', async (original) => ({ ...(await original<object>()), getSiteIcon }))
const lastToast = vi.hoisted(() => vi.fn())
vi.mock('@tavro/ui', async (original) => ({ ...(await original<object>()), toast: { error: lastToast } }))

const Code = defineComponent({
  props: ['node'],
  render: (props: { node: { code: string } }) => h('pre', props.node.code),
})
registerSharedMarkdownComponents('test', { code_block: Code, image: MdImage })

const workbench = vi.hoisted(() => ({ openFile: vi.fn(), openBrowserAt: vi.fn() }))
vi.mock('@/store/workspace-tabs', () => ({ useWorkspaceTabsStore: () => workbench }))
beforeEach(() => {
  // The reset also clears the calls, so each test counts icon requests from zero. By default a
  // site has no icon.
  getSiteIcon.mockReset().mockResolvedValue({ data: undefined })
  workbench.openFile.mockReturnValue(true)
})

function render(content: string, props = {}) {
  const i18n = createI18n({ legacy: false, locale: 'en', messages: { en: { errors } } })
  return mount(MarkdownRender, {
    props: { content, customId: 'test', ...props },
    global: { plugins: [createPinia(), i18n] },
    attachTo: document.body,
  })
}

it('leaves no property of the renderer in the page', () => {
  const text = render('- [x] done[^1]\n\n![a](b.png)\n\n    code\n\n[^1]: note')
  // Makes sure that the elements were drawn at all; otherwise the check below would pass on an
  // empty page.
  expect(text.findAll('input, img, pre').length).toBeGreaterThan(1)
  expect(text.html()).not.toMatch(/indexkey|customid/i)
})

describe('links', () => {
  it('open files and local servers in the workbench, and others in a new window', async () => {
    const text = render('[file](/data/a%20b.txt) [app](http://localhost:3000) [site](https://example.com)')
    const [file, app, site] = text.findAll('a')
    await file!.trigger('click')
    // The path arrives decoded: %20 in the link has become a space.
    expect(workbench.openFile).toHaveBeenCalledWith('/data/a b.txt')
    // Button 1 is the middle one, which browsers report as auxclick and not as click.
    await app!.trigger('auxclick', { button: 1 })
    expect(workbench.openBrowserAt).toHaveBeenCalledWith('localhost:3000/')
    expect(lastToast).toHaveBeenCalledTimes(1)
    expect(site!.attributes()).toMatchObject({ target: '_blank', rel: 'noopener noreferrer' })
  })

  // A relative path, a script address and an unsupported scheme: each keeps its label but gets no
  // anchor.
  it.each(['[a label](docs/readme.md)', '<a href="javascript:alert(1)">a label</a>', '[a label](ftp://x)'])(
    'that lead nowhere are text: %s',
    (content) => {
      const text = render(content)
      expect(text.text()).toBe('a label')
      expect(text.find('a').exists()).toBe(false)
    },
  )

  it('have no address until it is whole', async () => {
    // The address is cut off in the middle. Using it would link to a wrong host and ask for that
    // host's icon.
    const text = render('[the site](https://exa', { streaming: true })
    expect(text.get('a').attributes('href')).toBeUndefined()
    expect(getSiteIcon).not.toHaveBeenCalled()
    await text.setProps({ content: '[the site](https://example.org)', streaming: false })
    expect(text.get('a').attributes('href')).toBe('https://example.org')
  })

  it('ask once for the icon of a site, and show it when it has loaded', async () => {
    getSiteIcon.mockResolvedValue({ data: { light: 'light.png', dark: 'dark.png' } })
    const text = render('[one](https://icons.test/1) [two](https://icons.test/2)')
    await flushPromises()
    // Both links share the host icons.test, so one request serves the two.
    expect(getSiteIcon).toHaveBeenCalledTimes(1)
    const [icon] = text.findAll('img')
    expect(icon!.classes()).toContain('md-link-icon-pending')
    // Each link shows a drawn symbol until its own image has loaded. After the load event of the
    // first, only the second still has one.
    expect(text.findAll('svg')).toHaveLength(2)
    await icon!.trigger('load')
    expect(icon!.classes()).not.toContain('md-link-icon-pending')
    expect(text.findAll('svg')).toHaveLength(1)
  })

  it('tell their address while they are pointed at', async () => {
    const text = render('[日志](https://example.com/日志)')
    await text.get('a').trigger('pointerenter')
    // The tooltip opens with a delay and outside the mounted text, hence the waiting and the
    // search through the whole document.
    await vi.waitFor(() => expect(document.querySelector('[data-slot=tooltip-content]')).not.toBeNull())
    expect(document.querySelector('[data-slot=tooltip-content]')!.textContent).toContain(
      'https://example.com/日志',
    )
    await text.get('a').trigger('pointerleave')
    // Takes the tooltip's owner out of the shared document, so that nothing of it remains for
    // later tests.
    text.unmount()
  })
})

describe('images', () => {
  const hash = 'a'.repeat(64)
  // Only the first is rewritten to the API path. The second has a hash of 63 digits instead of 64,
  // and the third is a full address, while the pattern has to match from the start.
  it.each([
    [`![x](/bots/AB-12/media/${hash})`, `/api/tavro/bots/AB-12/media/${hash}`],
    [`![x](/bots/ab/media/${hash.slice(1)})`, `/bots/ab/media/${hash.slice(1)}`],
    [`![x](https://example.com/bots/ab/media/${hash})`, `https://example.com/bots/ab/media/${hash}`],
  ])('%s', (content, src) => {
    expect(render(content).get('img').attributes('src')).toBe(src)
  })

  it('of the workspace are links, and those that were lost say so', () => {
    // The first image has no alternative text, so its link is named after the file.
    const text = render('![](/data/out/chart.png) ![my file](tavro-media-error:1)')
    expect(text.get('a').text()).toBe('chart.png')
    expect(text.get('[role=status]').text()).toBe(`my file — ${errors.media.reference_unavailable}`)
  })
})

it('leads from a footnote to its text within the same reply', async () => {
  // Both replies have a footnote 1, and so the same ids in one document. A search through the
  // whole page would find the first reply's.
  const texts = ['Once[^1].\n\n[^1]: First', 'Again[^1].\n\n[^1]: Second'].map((content) => render(content))
  const scrolledTo = vi.spyOn(Element.prototype, 'scrollIntoView').mockImplementation(() => {})
  await texts[1]!.get('sup a').trigger('click')
  // The mock's contexts hold the element that each scroll was called on: first the definition,
  // then the mark that leads back.
  expect((scrolledTo.mock.contexts[0] as Element).textContent).toContain('Second')
  await texts[1]!.get('.md-footnote-anchor').trigger('click')
  expect(scrolledTo.mock.contexts[1]).toBe(texts[1]!.get('sup').element)
})

it('tags each script of a text', () => {
  const runs = render('Hello 世界 again').findAll('.chat-cjk, .chat-latin')
  expect(runs.map((run) => `${run.classes()[0]} ${run.text()}`)).toEqual([
    'chat-latin Hello',
    'chat-cjk 世界',
    'chat-latin again',
  ])
})

describe('registration', () => {
  it('keeps the first components of an id', () => {
    // The id is taken already, so this second component must have no effect; the next line would
    // otherwise find no pre element.
    registerSharedMarkdownComponents('test', { code_block: defineComponent({ render: () => 'second' }) })
    expect(render('```\ncode\n```').get('pre').text()).toBe('code')
  })

  it('draws code as code even in the place of text', () => {
    const node = { type: 'code_block', code: 'x = 1' }
    expect(mount(textNodeRouter(Code), { props: { node } } as never).html()).toBe('<pre>x = 1</pre>')
    expect(mount(textNodeRouter(), { props: { node: { type: 'text', content: 'x' } } } as never).text()).toBe(
      'x',
    )
  })
})

describe('a text that is being written', () => {
  it('is drawn at most once a frame, and at once when it ends', async () => {
    const frames: FrameRequestCallback[] = []
    // Collects the callbacks without running them, so that a frame passes only when the test calls
    // one.
    vi.stubGlobal('requestAnimationFrame', (callback: FrameRequestCallback) => frames.push(callback))
    const text = render('One', { streaming: true })
    await text.setProps({ content: 'One two' })
    await text.setProps({ content: 'One two three' })
    expect(text.text()).toBe('One')
    // Two updates arrived but asked for one frame between them, and that frame draws the latest
    // text.
    expect(frames).toHaveLength(1)
    frames[0]!(0)
    await nextTick()
    expect(text.text()).toBe('One two three')
    // The end of the stream must not wait for a frame: none is run here, yet the whole text is
    // there.
    await text.setProps({ content: 'One two three four', streaming: false })
    expect(text.text()).toBe('One two three four')
    vi.unstubAllGlobals()
  })

  it('keeps the elements of what is finished', async () => {
    const text = render('First\n\n- one\n- tw', { streaming: true })
    const before = text.findAll('p, li').map(({ element }) => element)
    await text.setProps({ content: 'First\n\n- one\n- two\n- three\n\nLast' })
    expect(
      text
        .findAll('p, li')
        .map(({ element }) => element)
        .slice(0, 3),
    ).toEqual(before)
  })
})
