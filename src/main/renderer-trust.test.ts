import { expect, it } from 'vitest'
import {
  isAllowedMainFramePermissionRequest,
  isTrustedRendererUrl,
  type PermissionInput,
} from './renderer-trust'

const packaged = { productionEntry: '/opt/tavro/page/index.html', hostedOrigin: 'tavro-app://app' }
const development = { ...packaged, devBaseUrl: 'http://localhost:5173/' }

it.each([
  ['tavro-app://app/settings', packaged, true],
  ['tavro-app://app.evil/', packaged, false],
  ['blob:tavro-app://app/1', packaged, false],
  ['file:///opt/tavro/page/../page/index.html', packaged, true],
  ['file:///opt/tavro/page/other.html', packaged, false],
  ['http://localhost:5173/index.html', packaged, false],
  ['http://localhost:5173/index.html?a#b', development, true],
  ['http://localhost:5173/other.html', development, false],
  ['tavro-app://app/', development, false],
  ['not an address', packaged, false],
])('%s is the page: %#', (url, options, isTrusted) => {
  expect(isTrustedRendererUrl(url, options)).toBe(isTrusted)
})

it.each<[string, Partial<PermissionInput>, boolean]>([
  ['copy', { permission: 'clipboard-sanitized-write' }, true],
  ['read what was copied', { permission: 'clipboard-read' }, false],
  ['hear', { permission: 'media', mediaTypes: ['audio'] }, true],
  ['hear and see', { permission: 'media', mediaTypes: ['audio', 'video'] }, false],
  ['use some device', { permission: 'media' }, false],
  ['notify', { permission: 'notifications' }, false],
  ['copy from a frame', { isMainFrame: false }, false],
  ['copy from another view', { isChatWindowContents: false }, false],
  ['copy on another site', { requestingUrl: 'https://example.com' }, false],
])('lets the page %s: %#', (_name, input, isAllowed) => {
  const request = {
    isChatWindowContents: true,
    isMainFrame: true,
    permission: 'clipboard-sanitized-write',
    requestingUrl: 'tavro-app://app/',
    ...input,
  }
  expect(isAllowedMainFramePermissionRequest(request, packaged)).toBe(isAllowed)
})
