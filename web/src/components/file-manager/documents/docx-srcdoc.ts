/** The document of the frame in which a Word file is shown. */
import { escapeHtml } from '@/utils/escape-html'
// oxlint-disable-next-line import/default
import frameScript from './docx-frame.js?raw'

/**
 * Handed to the frame's script as a data attribute and sent back as the type of its messages, so
 * both sides use this one value.
 */
export const DOCX_EXTERNAL_LINK_MESSAGE_TYPE = 'tavro:docx-open-external'

/** Paper in both colour modes: a document brings its own colours, which are meant for white. */
const BASE_LOOK = `
html, body { margin: 0; min-height: 100%; background: transparent; color: oklch(0.18 0 0) }
body { font-family: -apple-system, 'Segoe UI', Roboto, sans-serif }
html { overflow-x: auto }
.docx-wrapper { background: transparent !important; padding: 20px 16px !important; min-width: fit-content; box-sizing: border-box }
.docx-wrapper > section.docx {
  background: white; color: oklch(0.18 0 0); padding: 48pt; margin-bottom: 20px;
  box-shadow: 0 1px 3px rgb(0 0 0 / 12%), 0 4px 16px rgb(0 0 0 / 8%)
}
.docx svg { overflow: visible }
a[href] { cursor: pointer }`

export function buildDocxSrcdoc(parts: { styles: string; body: string; channelToken: string }): string {
  // Drawn anew for each document, so markup from the Word file can't carry a matching nonce.
  const nonce = btoa(String.fromCharCode(...crypto.getRandomValues(new Uint8Array(16))))
  // Whatever isn't listed is refused. Pictures, media and fonts load from data addresses alone,
  // and inline styles are allowed because the document's look arrives as style elements and
  // attributes.
  const policy = [
    "default-src 'none'",
    'img-src data:',
    'media-src data:',
    'font-src data:',
    "style-src 'unsafe-inline'",
    `script-src 'nonce-${nonce}'`,
    "connect-src 'none'",
    "form-action 'none'",
    "base-uri 'none'",
  ]
  const channel = `data-message-type="${DOCX_EXTERNAL_LINK_MESSAGE_TYPE}" data-token="${escapeHtml(parts.channelToken)}"`
  // A policy in a meta element doesn't cover what stands before it, so it precedes the styles and
  // the body. The script comes last, when the body that it works on has been parsed.
  return [
    '<!doctype html><html><head><meta charset="utf-8"><meta name="referrer" content="no-referrer">',
    `<meta http-equiv="Content-Security-Policy" content="${policy.join('; ')}">`,
    `${parts.styles}<style>${BASE_LOOK}</style></head>`,
    `<body>${parts.body}<script nonce="${nonce}" ${channel}>${frameScript}</script></body></html>`,
  ].join('')
}
