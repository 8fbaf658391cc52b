/*
 * Runs the Word sanitizer and the picture converter on small samples. Markup is parsed by an inert
 * document, where scripts don't run and pictures don't load, and the outcome is compared as
 * serialized HTML. The sanitizer changes its two roots in place, so each case looks at the root
 * that it passed in.
 */
import { expect, it, vi } from 'vitest'
import { convertPartsOnce } from './render-docx'
import { sanitizeDocxDom } from './sanitize-docx'

const inert = document.implementation.createHTMLDocument('')
const root = (innerHTML = '') => Object.assign(inert.createElement('div'), { innerHTML })

it.each([
  [
    '<p onclick="x()" class="a">a<!-- b --><script>x()</script></p><form><b>c</b></form>',
    '<p class="a">a</p>',
  ],
  ['<a href="javascript:x()" target="_top" ping="/p">a</a>', '<a>a</a>'],
  ['<a href="ht&#9;tp://a.test">a</a><a href="/api/x">b</a>', '<a>a</a><a>b</a>'],
  [
    '<a href=" HTTPS://a.test ">a</a>',
    '<a href="HTTPS://a.test" target="_blank" rel="noopener noreferrer">a</a>',
  ],
  ['<a href="#top" target="_top">a</a>', '<a href="#top">a</a>'],
  ['<img src="https://a.test/a.png" srcset="b.png"><img src="#a">', '<img><img>'],
  ['<img src="data:text/html;base64,AA==">', '<img>'],
  ['<img src="data:image/PNG;base64,AA A=">', '<img src="data:image/PNG;base64,AAA=">'],
  ['<style media="print" type="text/css"></style>', '<style type="text/css"></style>'],
  ['<foreignobject>a</foreignobject>', ''],
])('cleans %s', (markup, cleaned) => {
  const body = root(markup)
  sanitizeDocxDom(root(), body)
  expect(body.innerHTML).toBe(cleaned)
})

it('keeps the text box of a drawing, but none inside it', () => {
  const svg = (tag: string) => inert.createElementNS('http://www.w3.org/2000/svg', tag)
  const body = root()
  // The outer foreignObject sits directly in an svg and stays. The inner one has a foreignObject
  // as its parent and goes.
  const box = body.appendChild(svg('svg')).appendChild(svg('foreignObject'))
  box.append(svg('foreignObject'))
  sanitizeDocxDom(root(), body)
  expect([body.contains(box), box.childNodes.length]).toEqual([true, 0])
})

it('lets no style end its element, and nothing else stand among the styles', () => {
  const styles = root('text<p>a</p><style></style>')
  // The parser reads a style's text up to the first end tag, even inside a CSS string. "\3c " is
  // the CSS escape for "<", so the string keeps its meaning without that tag.
  styles.lastChild!.textContent = 'a { font-family: "</style><img src=x>" }'
  sanitizeDocxDom(styles, root())
  expect(styles.textContent).toBe('a { font-family: "\\3c /style><img src=x>" }')
})

it('converts a picture once, typed by its extension', () => {
  const convert = vi.fn((blob: Blob | null) => blob?.type)
  const toAddress = convertPartsOnce(convert)
  // The first two paths differ in the slash and in case, and share one key. No type is known for
  // emf, so that blob keeps its empty one: three calls, two conversions.
  const paths = ['/word/media/a.PNG', 'word/media/a.png', 'word/media/b.emf']
  expect(paths.map((path) => toAddress(new Blob(['x']), path))).toEqual(['image/png', 'image/png', ''])
  expect(convert).toHaveBeenCalledTimes(2)
})
