import { defineComponent, getCurrentInstance, onMounted, onUpdated } from 'vue'

/** Renders its slot unchanged, and reports when the text in it has changed. */
export const LiveText = defineComponent({
  name: 'LiveText',
  emits: { change: (text: string) => typeof text === 'string' },
  setup(_, { slots, emit }) {
    const instance = getCurrentInstance()
    const read = () => (instance?.subTree.el?.parentElement as HTMLElement | null)?.textContent ?? ''
    let text = ''
    onMounted(() => {
      text = read()
    })
    onUpdated(() => {
      const now = read()
      if (now === text) return
      text = now
      emit('change', text)
    })
    return () => slots.default?.()
  },
})
