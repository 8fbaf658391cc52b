import { Comment, Fragment, isVNode, Text, type VNode, type VNodeArrayChildren } from 'vue'

/** The elements and components that a slot renders, out of the fragments that v-for and nested slots put around them. */
export function slotRows(content: VNodeArrayChildren = []): VNode[] {
  return content.flatMap((node): VNode[] => {
    if (Array.isArray(node)) return slotRows(node)
    if (node === null || typeof node !== 'object' || node.type === Comment || node.type === Text) return []
    return node.type === Fragment ? slotRows(node.children as VNodeArrayChildren) : [node]
  })
}

/** The text that a row will show, as far as it stands in its slots. */
export function rowText({ children }: VNode): string {
  if (typeof children === 'string') return children
  if (Array.isArray(children)) return children.map((child) => nodeText(child)).join('')
  const content: unknown = children?.default
  return typeof content === 'function' ? nodeText(content()) : ''
}

function nodeText(node: unknown): string {
  if (Array.isArray(node)) return node.map(nodeText).join('')
  if (isVNode(node)) return node.type === Comment ? '' : rowText(node)
  return typeof node === 'string' || typeof node === 'number' ? String(node) : ''
}
