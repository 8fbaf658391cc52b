/** The application's own way to draw the parts of a text, installed once for each family of surfaces. */
import { type Component, type FunctionalComponent, h } from 'vue'
import MdCheckbox from './md-checkbox.vue'
import MdFootnoteAnchor from './md-footnote-anchor.vue'
import MdFootnoteReference from './md-footnote-reference.vue'
import MdLink from './md-link.vue'
import MdText from './md-text'
import type { MarkdownNode } from './parser/nodes'
import { type ComponentTable, setNodeComponents } from './renderer/component-tables'

export const sharedComponents: ComponentTable = {
  checkbox: MdCheckbox,
  footnote_reference: MdFootnoteReference,
  footnote_anchor: MdFootnoteAnchor,
  text: MdText,
  link: MdLink,
}

const registeredIds = new Set<string>()

/** The first registration of an id holds for as long as the page lives. */
export function registerSharedMarkdownComponents(customId: string, extra: ComponentTable) {
  if (registeredIds.has(customId)) return
  registeredIds.add(customId)
  setNodeComponents(customId, { ...sharedComponents, ...extra, text: textNodeRouter(extra.code_block) })
}

/** Code that ends up where words are expected is still drawn as code. */
export function textNodeRouter(codeBlock?: Component): Component {
  if (!codeBlock) return MdText
  const MdTextRouter: FunctionalComponent<{ node: MarkdownNode }> = ({ node }, context) =>
    node.type === 'text' ? MdText({ node }, context) : h(codeBlock, { ...context.attrs, node } as never)
  MdTextRouter.displayName = 'MdTextRouter'
  MdTextRouter.inheritAttrs = false
  MdTextRouter.props = { node: { type: Object, required: true } }
  return MdTextRouter
}
