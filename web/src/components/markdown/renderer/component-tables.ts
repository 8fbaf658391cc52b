import { type Component, markRaw, shallowReactive } from 'vue'
import type { NodeType } from '../parser/nodes'

/** Which component draws a node, by its type. It gets the node, its place among its siblings and the render id. */
export type ComponentTable = Partial<Record<NodeType, Component>>

const everywhere = shallowReactive<ComponentTable>({})
const byRenderId = shallowReactive(new Map<string, ComponentTable>())

/** Draws these types with these components on every surface. */
export function setGlobalNodeComponents(components: ComponentTable) {
  Object.assign(everywhere, withoutProxies(components))
}

/** Draws these types with these components wherever `renderId` is rendered. */
export function setNodeComponents(renderId: string, components: ComponentTable) {
  byRenderId.set(renderId, withoutProxies(components))
}

export const nodeComponents = (renderId: string): ComponentTable => ({
  ...everywhere,
  ...byRenderId.get(renderId),
})

function withoutProxies(components: ComponentTable): ComponentTable {
  for (const component of Object.values(components)) if (typeof component === 'object') markRaw(component)
  return components
}
