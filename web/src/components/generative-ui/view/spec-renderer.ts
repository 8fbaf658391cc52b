import { defineComponent, h, onErrorCaptured, type PropType, ref, shallowRef, useId, type VNode } from 'vue'
import type { OpenRecord } from '@/utils/records'
import type { GenerativeUiActionBinding } from '../document/spec-elements'
import type { SafeStateStore } from '../state/safe-state-store'
import type { GenerativeUiRegistry } from './registry'
import { type GenerativeUiElementHost, useInsideGenerativeUiCard } from './renderer-context'
import { type ResolvedElement, resolveValues } from './resolve-tree'

/** What the elements of one widget have in common. */
export type Widget = GenerativeUiRegistry & { store: SafeStateStore; state: OpenRecord; loading: boolean }

/** Runs the actions one after the other, each on the state that the one before it left. */
async function runBindings(bindings: GenerativeUiActionBinding[], { store, handlers }: Widget) {
  for (const { action, params: written = {} } of bindings) {
    const params = resolveValues(written, store.getSnapshot())
    if (!params) continue
    if (action === 'setState') store.set(params.statePath, params.value)
    else await handlers[action](params, store.getSnapshot())
  }
}

export const drawElements = (nodes: readonly ResolvedElement[], widget: Widget): VNode[] =>
  nodes.map((node) => h(SpecElement, { key: node.key, node, widget }))

const SpecElement = defineComponent({
  name: 'SpecElement',
  props: {
    node: { type: Object as PropType<ResolvedElement>, required: true },
    widget: { type: Object as PropType<Widget>, required: true },
  },
  setup(props) {
    const insideCard = useInsideGenerativeUiCard()
    const host: GenerativeUiElementHost = {
      fieldId: `genui-${useId()}`,
      setState: (pointer, value) => props.widget.store.set(pointer, value),
      choice: ref(),
    }

    // An element that fails is left out until its properties change; the rest of the widget goes on.
    const failedNode = shallowRef<ResolvedElement>()
    onErrorCaptured((error) => {
      console.warn('[generative-ui] drawing an element failed', error)
      failedNode.value = props.node
      return false
    })

    function emit(event: string) {
      const bindings = [props.node.element.on?.[event] ?? []].flat()
      runBindings(bindings, props.widget).catch((error) =>
        console.warn('[generative-ui] an action failed', error),
      )
    }

    // A component of its own, so that what the renderer throws is caught above and not by the parent element.
    const Content = ({ node, widget }: typeof props) =>
      widget.registry[node.element.type]({
        element: node.element,
        props: node.props,
        bindings: node.bindings,
        state: widget.state,
        children: () => drawElements(node.children, widget),
        slots: new Map([...node.slots].map(([name, nodes]) => [name, () => drawElements(nodes, widget)])),
        emit,
        host,
        insideCard,
        loading: widget.loading,
      })
    Content.props = ['node', 'widget']

    return () => (failedNode.value === props.node ? undefined : h(Content, { ...props }))
  },
})
