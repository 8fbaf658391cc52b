/**
 * What is stored belongs to the person who uses the page, and goes with them, unless its key is listed here: then it
 * belongs to the device, and the next person finds it.
 */
import { removeAllBut } from './safe-storage'

const DEVICE_VALUES = new Set([
  // How the application looks and works here.
  'language',
  'theme',
  'color-scheme',
  'ui-font-family',
  'code-font-family',
  'ui-font-size-px',
  'code-font-size-px',
  'shiki-theme-light',
  'shiki-theme-dark',
  'mermaid-theme',
  'composer-send-key',
  'keyboard-shortcuts-overrides',
  'settings-sidebar-width',
  'workspace-sidebar-width',
  'workspace-sidebar-view',
  'workspace-workbench-open',
  'tavro-needs-you-collapsed',
  'tavro-system-notifications',
  'chat-examples-welcome-dismissed',
  // What the next sign-in needs.
  'tavro.current_team_id',
  'tavro:sign-out-owed',
  'tavro.invite_token',
  'tavro:oauth-signin-pending',
  // Each record names its person.
  'tavro:chat:last-bots',
  'tavro.billing.payments',
])

export const removePersonsValues = (area: 'local' | 'session') => removeAllBut(area, DEVICE_VALUES)
