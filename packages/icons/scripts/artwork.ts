/*
 * Turns a logo's artwork into a view box, a fill and compact SVG markup. The source text decides
 * where the SVG is read from, and one shared DOM window parses it. Plain artwork is then copied
 * shape by shape with a short list of attributes, while a record has its outlines drawn anew with
 * the paint it asks for.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { Window, type Element } from 'happy-dom'
import type { Artwork, Repainted } from './catalog'

export interface Drawing {
  viewBox: string
  fill: string | null
  /** The shapes as SVG markup, then their gradients. */
  markup: string
}

const GEOMETRY = ['cx', 'cy', 'r', 'rx', 'ry', 'x', 'y', 'width', 'height', 'd']
const PAINT = ['fill', 'fill-opacity', 'opacity', 'style']
const RULES = ['fill-rule', 'clip-rule']

/**
 * An ES module has no require of its own; this one finds files inside installed packages and loads
 * JSON.
 */
const require = createRequire(import.meta.url)
const dom = new Window()

/** Reads a logo's artwork, and keeps only filled shapes and gradients. */
export function draw(name: string, artwork: Artwork): Drawing {
  const source = typeof artwork === 'string' ? artwork : artwork.from
  const svg = read(name, source)
  const viewBox = svg.getAttribute('viewBox')!
  const shapes = [...svg.querySelectorAll('path, circle, ellipse, rect')]
  // A record leaves here, so the gradients in its source are not copied; it has to bring its own.
  if (typeof artwork !== 'string') return { viewBox, ...repaint(shapes, artwork) }

  // Packaged artwork sets the even-odd rule all over, though hardly any outline needs it.
  const kept = source === 'own' ? [...PAINT, ...RULES, ...GEOMETRY] : [...PAINT, ...GEOMETRY]
  const gradients = [...svg.querySelectorAll('linearGradient, radialGradient')].map(gradientMarkup)
  return {
    viewBox,
    fill: svg.getAttribute('fill'),
    markup: shapes.map((shape) => tag(shape, kept)).join('') + definitions(gradients.join('')),
  }
}

function repaint(shapes: Element[], { paint, gradient, evenOdd, joined }: Repainted) {
  // Takes the outline from d alone, so repainted artwork must consist of paths.
  const outlines = shapes.map((shape) => shape.getAttribute('d')!)
  const fill = paint ? ` fill="${paint}"` : ''
  const rule = evenOdd ? ' fill-rule="evenodd" clip-rule="evenodd"' : ''
  // Joined outlines share one fill rule, so an inner one can cut a hole. Each must start with an
  // absolute M, as a relative one would continue from the end of the outline before.
  const paths = (joined ? [outlines.join('')] : outlines).map((d) => `<path${fill}${rule} d="${d}"/>`)
  // With a paint every path has its own fill and the root needs none.
  return { fill: paint ? null : 'currentColor', markup: paths.join('') + definitions(gradient) }
}

function read(name: string, source: string): Element {
  // 'ai:azure-color' splits into ai and azure-color; 'own' has no key, as the logo's name finds
  // the file.
  const [kind, key = ''] = source.split(':')
  if (kind === 'own') return parse(readFileSync(new URL(`../artwork/${name}.svg`, import.meta.url), 'utf8'))
  if (kind === 'ai')
    return parse(readFileSync(require.resolve(`@lobehub/icons-static-svg/icons/${key}.svg`), 'utf8'))
  const { icons, width, height } = require('@iconify-json/simple-icons/icons.json')
  // The root below sets this fill for all shapes, so repeating it on them would only lengthen the
  // markup.
  const body: string = icons[key].body.replaceAll(' fill="currentColor"', '')
  return parse(`<svg fill="currentColor" viewBox="0 0 ${width} ${height}">${body}</svg>`)
}

function parse(text: string): Element {
  return new dom.DOMParser().parseFromString(text, 'image/svg+xml').documentElement
}

function tag(element: Element, kept: string[]) {
  const attributes = kept.filter((name) => element.hasAttribute(name))
  return `<${element.tagName}${attributes.map((name) => ` ${name}="${element.getAttribute(name)}"`).join('')}/>`
}

function gradientMarkup(gradient: Element) {
  // All attributes stay, above all the id that the shapes' fills refer to.
  const attributes = [...gradient.attributes].map(({ name, value }) => ` ${name}="${value}"`).join('')
  const stops = [...gradient.children]
    .map((stop) => tag(stop, ['offset', 'stop-color', 'stop-opacity']))
    .join('')
  return `<${gradient.tagName}${attributes}>${stops}</${gradient.tagName}>`
}

function definitions(gradients = '') {
  return gradients && `<defs>${gradients}</defs>`
}
