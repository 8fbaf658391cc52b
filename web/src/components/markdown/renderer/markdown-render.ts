import { computed, defineComponent, h, type PropType } from 'vue'
import '../markdown.css'
import { createParser, type CustomizeParser, type Parser } from '../parser/create-parser'
import { createMarkdownDocument } from '../parser/markdown-document'
import { nodeComponents } from './component-tables'
import { MarkdownBlocks, type Surface } from './draw-nodes'
import { useShownText } from './useShownText'

/** A markdown text, also while it is still being written. */
export default defineComponent({
  name: 'MarkdownRender',
  props: {
    content: { type: String, required: true },
    /** The family of surfaces whose node components draw this text. */
    customId: { type: String, default: '' },
    /** In a chat a line break is meant as one; in a document it only wraps the source. */
    mode: { type: String as PropType<'chat' | 'document'>, default: 'document' },
    customizeParser: Function as PropType<CustomizeParser>,
    isDark: Boolean,
    streaming: Boolean,
    effects: Boolean,
    batchRendering: { type: Boolean, default: true },
  },
  setup(props) {
    const document = createMarkdownDocument(parserFor(props.customizeParser))
    const shown = useShownText(props)
    const nodes = computed(() => document.update(shown.value.text, shown.value.isWhole))
    const surface = computed<Surface>(() => ({
      renderId: props.customId,
      isDark: props.isDark,
      components: nodeComponents(props.customId),
    }))
    // Drawn by a component of its own: this one is called for every piece of text, many times a frame.
    return () =>
      h(MarkdownBlocks, {
        nodes: nodes.value,
        surface: surface.value,
        animated: props.effects,
        class: `markdown markdown-${props.mode}`,
      })
  },
})

const parsers = new Map<CustomizeParser | undefined, Parser>()

function parserFor(customize: CustomizeParser | undefined): Parser {
  let parser = parsers.get(customize)
  if (!parser) parsers.set(customize, (parser = createParser(customize)))
  return parser
}
