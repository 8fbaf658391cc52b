/** The renderers and actions of one widget. */
import { getByPath } from '@json-render/core'
import { h } from 'vue'
import { canOpenDesktopExternalUrl, openDesktopExternalUrl, safeHttpUrl } from '@/lib/external-url'
import { asText, type OpenRecord, trimmedText } from '@/utils/records'
import type { ElementType, SideEffectAction } from '../document/catalog'
import type { GenerativeUiElement } from '../document/spec-elements'
import { contentRenderers } from '../elements/content'
import { controlRenderers } from '../elements/controls'
import { layoutRenderers } from '../elements/layout'
import { textOf } from '../elements/property-values'
import { type ActionPromptParams, composeActionPrompt } from '../state/action-prompt'
import { hasForbiddenPointerSegment, isPlainObject, normalizeJsonPointer } from '../state/pointers'
import GenUiStreamReveal from './gen-ui-stream-reveal.vue'
import type { Registry, Renderer } from './renderer-context'

/**
 * What the host supplies to a widget. The three functions that act return promises, which the
 * handlers await, so a rejection ends the action run that caused it.
 */
export type GenerativeUiCallbacks = {
  onSendPrompt: (prompt: string) => Promise<unknown>
  onCopyText: (text: string) => Promise<unknown>
  onOpenUrl?: (url: string) => Promise<unknown>
  /**
   * Asked anew at each draw of a sending button and again at each send. Without it, sending counts
   * as enabled.
   */
  isSendingDisabled?: () => boolean
}

export type GenerativeUiRegistry = {
  registry: Registry
  handlers: Record<SideEffectAction, (params: OpenRecord, state: OpenRecord) => Promise<void>>
}

export function createGenerativeUiRegistry(callbacks: GenerativeUiCallbacks): GenerativeUiRegistry {
  // A fresh object, since both steps below replace its entries. Wrapping the shared renderer maps
  // instead would add another layer with each widget.
  const registry: Registry = { ...layoutRenderers, ...contentRenderers, ...controlRenderers }
  // Has to come before the reveal wrapper, which captures the renderer it finds: a button replaced
  // afterwards would lose its entrance.
  registry.Button = withSendPromptRule(registry.Button, callbacks)
  wrapRegistryWithStreamReveal(registry)
  const { onSendPrompt, onCopyText, onOpenUrl = openInBrowser, isSendingDisabled } = callbacks
  return {
    registry,
    handlers: {
      async sendPrompt(params, state) {
        const message = composeActionPrompt(params, state)
        // Checked again here although the button is disabled too, because an earlier action of the
        // same press may have changed the state that the message is made from.
        if (isSendable(message) && !isSendingDisabled?.()) await onSendPrompt(message)
      },
      async copyText(params) {
        const text = textOf(params.text)
        if (text) await onCopyText(text)
      },
      async openUrl(params) {
        const url = resolveSafeExternalUrl(params.url)
        if (url) await onOpenUrl(url)
      },
    },
  }
}

/** Whether a widget may send the message. It never runs a slash command. */
const isSendable = (message: string) => message !== '' && !message.startsWith('/')

/**
 * A falsy result means that there is nothing to open, and the openUrl handler then does nothing.
 */
export const resolveSafeExternalUrl = (raw: unknown) => safeHttpUrl(trimmedText(raw))

async function openInBrowser(url: string) {
  if (canOpenDesktopExternalUrl()) await openDesktopExternalUrl(url)
  else window.open(url, '_blank', 'noopener,noreferrer')
}

/** A text, or the text that `{ $state }` points to. */
export function resolveDynamicStringParam(raw: unknown, state: OpenRecord): string {
  if (!isPlainObject(raw)) return asText(raw)
  const { $state: pointer } = raw
  // Anything but a plain text pointer without forbidden segments reads as an empty text, so the
  // state is never looked up with it.
  if (typeof pointer !== 'string' || hasForbiddenPointerSegment(pointer)) return ''
  return textOf(getByPath(state, normalizeJsonPointer(pointer)))
}

/**
 * The element holds its bindings as written, while the sendPrompt handler receives params already
 * worked out. The prompt is therefore resolved here, so that a preview can be composed before any
 * press.
 */
export function extractSendPromptBindingParams(element: GenerativeUiElement, state: OpenRecord) {
  // A press may hold one binding, a list or nothing; all three become a list. Only the first
  // sendPrompt counts for the preview.
  const binding = [element.on?.press ?? []].flat().find(({ action }) => action === 'sendPrompt')
  if (!binding) return undefined
  const { prompt, includeState, statePaths }: ActionPromptParams = binding.params ?? {}
  return { prompt: resolveDynamicStringParam(prompt, state), includeState, statePaths }
}

/** Shows the message that a button sends as its title, and disables the button while that can't be sent. */
function withSendPromptRule(button: Renderer, { isSendingDisabled }: GenerativeUiCallbacks): Renderer {
  return (context) => {
    const params = extractSendPromptBindingParams(context.element, context.state)
    const preview = params && composeActionPrompt(params, context.state)
    const title = preview && isSendable(preview) ? preview : undefined
    // Buttons without a sendPrompt binding are never blocked here. With one, a message such as
    // "/reset" leaves no title and so disables the button.
    const isBlocked = params !== undefined && (!title || isSendingDisabled?.() === true)
    const props = { ...context.props, title, disabled: isBlocked || context.props.disabled }
    return button({ ...context, props })
  }
}

/**
 * A button is inline unless fullWidth is exactly true, which makes it a block. Only a vertical
 * separator stretches.
 */
function revealLayout(type: ElementType, props: OpenRecord) {
  if (type === 'Badge' || (type === 'Button' && props.fullWidth !== true)) return 'inline'
  if (type === 'Separator' && props.orientation === 'vertical') return 'stretch'
  return type === 'Card' ? 'fill' : 'block'
}

/** Gives every visible element an entrance when it arrives. */
export function wrapRegistryWithStreamReveal(registry: Registry) {
  for (const [type, render] of Object.entries(registry) as [ElementType, Renderer][]) {
    // These two get no entrance of their own; the elements inside them are drawn through this
    // registry and bring theirs.
    if (type === 'Stack' || type === 'Grid') continue
    registry[type] = (context) => {
      // Drawn before the wrapper is made, so that an element without content yields undefined and
      // leaves no empty wrapper behind.
      const drawn = render(context)
      const reveal = { streaming: context.loading, blur: type !== 'Card' }
      return (
        drawn && h(GenUiStreamReveal, { ...reveal, layout: revealLayout(type, context.props) }, () => drawn)
      )
    }
  }
}
