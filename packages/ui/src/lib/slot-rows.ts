import { Comment, Fragment, Text, type VNode, type VNodeArrayChildren } from 'vue'

/** The elements and components that a slot renders, out of the fragments that v-for and nested slots put around them. */
export function slotRows(content: VNodeArrayChildren = []): VNode[] {
  return content.flatMap((node): VNode[] => {
    if (Array.isArray(node)) return slotRows(node)
    if (node === null || typeof node !== 'object' || node.type === Comment || node.type === Text) return []
    return node.type === Fragment ? slotRows(node.children as VNodeArrayChildren) : [node]
  })
}
