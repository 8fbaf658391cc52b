/** Elements that hold other elements. */
import {
  Accordion,
  AccordionContent,
  AccordionItem,
  AccordionTrigger,
  Badge,
  Separator,
  SurfaceCard,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '@tavro/ui'
import { h } from 'vue'
import { asList } from '@/utils/records'
import { GenerativeUiScope, type Renderer, type RendererContext } from '../view/renderer-context'
import { commit } from './controls'
import { among, entriesWithValue, lookUp, renderScriptText, sanitizeOptions, textOf } from './property-values'

/**
 * Shared by cards, tab panels and accordion contents, so that nested elements keep the same
 * distance in all of them.
 */
const COLUMN = 'flex min-w-0 flex-col gap-4'

const mapBadgeVariant = (tone: unknown) =>
  among(tone, ['success', 'warning', 'info', 'destructive']) ?? 'secondary'

/**
 * Gives nothing if title, description and badge are all empty, so the card doesn't start with an
 * empty row and its gap. A card within a card gets the smaller heading.
 */
function cardHeader({ props, insideCard }: RendererContext<'Card'>) {
  const [title, description, badge] = [props.title, props.description, props.badge].map(textOf)
  if (!title && !description && !badge) return undefined
  const heading = insideCard
    ? { 'data-genui-tier': 'medium', class: 'text-control font-medium' }
    : { 'data-genui-tier': 'heading', class: 'text-title font-semibold' }
  // The key is one of three, with "body" and "footer", by which Vue tells the parts of a card
  // apart.
  return h('div', { key: 'header', class: 'flex items-start justify-between gap-3' }, [
    h('div', { class: 'flex min-w-0 flex-col gap-0.5' }, [
      title && h('h3', heading, renderScriptText(title)),
      description && h('p', { class: 'text-control text-muted-foreground' }, renderScriptText(description)),
    ]),
    badge && h(Badge, { variant: mapBadgeVariant(props.badgeTone), class: 'shrink-0' }, () => badge),
  ])
}

/**
 * Inside another card, or with bordered set to false, the parts stand in a plain box. Otherwise
 * they get a surface and a scope of their own.
 */
const card: Renderer<'Card'> = (context) => {
  // A function and not a finished list, because the outer card passes it to GenerativeUiScope as
  // its slot: children and footer are then built when that component calls it, and so within the
  // scope. The plain box calls it at once.
  function parts() {
    const body = context.children()
    const footer = context.slots.get('footer')?.() ?? []
    const footerClass =
      'mt-auto flex flex-wrap items-center justify-end gap-2 border-t border-border-soft pt-4'
    // With keys, a header that arrives late leaves the controls below it alone.
    return [
      cardHeader(context),
      body.length > 0 && h('div', { key: 'body', class: COLUMN }, body),
      footer.length > 0 && h('div', { key: 'footer', class: footerClass }, footer),
    ]
  }
  if (context.insideCard || context.props.bordered === false)
    return h('div', { class: [COLUMN, 'w-full'] }, parts())
  // In dark mode a card has no edge, and its own colour is that of the chat.
  return h(SurfaceCard, { padding: 'lg', class: [COLUMN, 'h-full w-full dark:bg-hover'] }, () =>
    h(GenerativeUiScope, parts),
  )
}

const GAPS = { sm: 'gap-2', md: 'gap-4', lg: 'gap-6' }
const ALIGNMENTS = {
  start: 'items-start',
  center: 'items-center',
  end: 'items-end',
  stretch: 'items-stretch',
}
const JUSTIFICATIONS = { center: 'justify-center', end: 'justify-end', between: 'justify-between' }

const stack: Renderer<'Stack'> = ({ props, children }) => {
  const isRow = props.direction === 'horizontal'
  // A missing alignment depends on the direction: centred in a row, stretched in a column. An
  // unknown one is stretched in both. An unknown justification adds no class, and wrapping applies
  // to rows only.
  const look = [
    'flex min-w-0',
    isRow ? 'flex-row' : 'flex-col',
    lookUp(GAPS, props.gap) ?? GAPS.md,
    lookUp(ALIGNMENTS, props.align ?? (isRow ? 'center' : 'stretch')) ?? ALIGNMENTS.stretch,
    lookUp(JUSTIFICATIONS, props.justify),
    isRow && props.wrap === true && 'flex-wrap',
  ]
  return h('div', { class: look }, children())
}

/** The columns depend on the width of the widget, not of the window: a chat may be a narrow pane in a wide one. */
const GRID_COLUMNS = {
  1: 'grid-cols-1',
  2: 'grid-cols-1 @md:grid-cols-2',
  3: 'grid-cols-1 @md:grid-cols-3',
  4: 'grid-cols-2 @md:grid-cols-4',
}

const grid: Renderer<'Grid'> = ({ props, children }) => {
  // A count that isn't in the table, such as 5, gives two columns.
  const columns = lookUp(GRID_COLUMNS, props.columns) ?? GRID_COLUMNS[2]
  return h('div', { class: ['grid w-full gap-x-6 gap-y-4', columns] }, children())
}

const separator: Renderer<'Separator'> = ({ props, insideCard }) => {
  // A vertical separator is a line wherever it stands. A horizontal one is a line just inside a
  // card; elsewhere it is a thin empty box, hidden from screen readers because it carries no
  // meaning.
  if (props.orientation === 'vertical')
    return h(Separator, { orientation: 'vertical', class: 'h-auto self-stretch' })
  return insideCard
    ? h(Separator, { class: 'bg-border-soft' })
    : h('div', { class: 'h-1', 'aria-hidden': true })
}

/**
 * The active tab comes from the bound state or, without a binding, from the choice that the host
 * keeps for this element.
 */
const tabs: Renderer<'Tabs'> = (context) => {
  const { props, bindings, slots, children, host } = context
  const items = sanitizeOptions(props.items)
  if (!items[0]) return undefined
  // With a binding the local choice is ignored, or it would hide a later change of the state by
  // something else.
  const chosen = bindings.value === undefined ? host.choice.value : undefined
  // The first text wins: the user's choice, then the value, then the default. If none of them is a
  // text, the first tab is active.
  const active = [chosen, props.value, props.defaultValue].find((value) => typeof value === 'string')
  // If no slot is named after a tab, the children are shown under whichever tab is active. As soon
  // as one slot matches, each tab shows its own slot, and a tab without one stays empty.
  const hasPanels = items.some(({ value }) => slots.has(value))
  // The kit may report a number, but tab values are compared as texts, hence String. The commit
  // also emits the change if nothing is bound.
  function choose(value: string | number) {
    host.choice.value = String(value)
    commit(context, 'value', String(value))
  }
  const root = {
    modelValue: active ?? items[0].value,
    'onUpdate:modelValue': choose,
    class: [COLUMN, 'w-full'],
  }
  return h(Tabs, root, () => [
    h(TabsList, () => items.map(({ value, label }) => h(TabsTrigger, { key: value, value }, () => label))),
    items.map(({ value }) =>
      h(TabsContent, { key: value, value }, () =>
        h('div', { class: COLUMN }, hasPanels ? slots.get(value)?.() : children()),
      ),
    ),
  ])
}

/**
 * What is open lives in host.choice alone: opening an entry neither writes to the state nor emits
 * an event.
 */
const accordion: Renderer<'Accordion'> = ({ props, slots, host }) => {
  const entries = entriesWithValue(props.items)
  if (entries.length === 0) return undefined
  const type = props.type === 'multiple' ? 'multiple' : 'single'
  // Brings a single text and a list into one form: "a" becomes ["a"], and nothing becomes []. With
  // the single type just the first counts, so ["a", "b"] opens "a".
  const open = asList([host.choice.value ?? props.defaultValue].flat()).filter(
    (value) => typeof value === 'string',
  )
  // An undefined update is stored as an empty list. Stored as undefined, it would bring back
  // defaultValue, and the entry that the user has just closed would open again.
  const root = {
    type,
    collapsible: true,
    class: 'w-full',
    // Without a value the accordion would keep one of its own.
    modelValue: type === 'multiple' ? open : (open[0] ?? ''),
    'onUpdate:modelValue': (value?: string | string[]) => (host.choice.value = value ?? []),
  } as const
  // A slot named after the entry takes precedence over its content text, even if the slot turns
  // out to be empty.
  const contentOf = (value: string, content: unknown) =>
    slots.get(value)?.() ?? h('p', { class: 'text-control text-muted-foreground' }, renderScriptText(content))
  return h(Accordion, root, () =>
    entries.map(({ value, title, content }) =>
      h(AccordionItem, { key: value, value }, () => [
        h(AccordionTrigger, () => textOf(title ?? value)),
        h(AccordionContent, { class: COLUMN }, () => contentOf(value, content)),
      ]),
    ),
  )
}

export const layoutRenderers = {
  Card: card,
  Stack: stack,
  Grid: grid,
  Separator: separator,
  Tabs: tabs,
  Accordion: accordion,
}
