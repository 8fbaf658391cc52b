import { defineComponent, h, mergeProps, useId, type PropType } from 'vue'

/** The shapes as SVG markup. Gradients are named after the instance, so that two logos never share one. */
type Drawing = string | ((id: string) => string)

/**
 * Makes the component of one logo. The drawing is handed to the browser as text: a logo of fifteen shapes
 * then costs no more than one element, in lists with hundreds of them too.
 */
export function logo(name: string, viewBox: string, fill: 'currentColor' | undefined, drawing: Drawing) {
  return defineComponent({
    name,
    inheritAttrs: false,
    props: { size: { type: null as unknown as PropType<number | string>, default: '1em' } },
    setup(props, { attrs }) {
      const innerHTML = typeof drawing === 'string' ? drawing : drawing(useId())
      return () => {
        const own = {
          xmlns: 'http://www.w3.org/2000/svg',
          width: props.size,
          height: props.size,
          viewBox,
          fill,
        }
        return h('svg', { ...mergeProps(own, attrs), innerHTML })
      }
    },
  })
}
