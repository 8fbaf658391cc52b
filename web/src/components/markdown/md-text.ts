import { type FunctionalComponent, h } from 'vue'
import { splitScriptRuns } from '@/utils/script-runs'
import type { TextNode } from './parser/nodes'

/** A text with each script in an element of its own, so that the style sheet can balance them. */
const MdText: FunctionalComponent<{ node: TextNode }> = ({ node }) => {
  const runs = splitScriptRuns(node.content)
  const look = node.center ? 'md-text md-center' : 'md-text'
  if (runs.length === 1) return h('span', { class: `${look} chat-${runs[0]!.script}` }, node.content)
  const parts = runs.map(({ script, text }, key) => h('span', { key, class: `chat-${script}` }, text))
  return h('span', { class: look }, parts)
}
MdText.props = ['node']
MdText.displayName = 'MdText'

export default MdText
