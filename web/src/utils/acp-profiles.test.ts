import { expect, it } from 'vitest'
import {
  acpManagedFieldHelp,
  acpManagedFieldLabel,
  defaultSetupMode,
  findMissingRequiredManagedField,
  isACPAgentConfigured,
  readACPAgentForm,
  withACPAgentForm,
} from './acp-profiles'

const profile = (setup_modes?: string[]) => ({
  id: 'pilot',
  setup_modes,
  managed_fields: [{ id: 'base_url' }, { id: ' API_KEY ', required: true }, { id: ' ', required: true }],
})

it.each([
  [undefined, 'api_key', { api_key: '  ' }, ' API_KEY '],
  [undefined, '', { api_key: 'k' }, undefined],
  [['', 'self'], 'self', {}, undefined],
  [['oauth'], 'api_key', { api_key: 'k' }, 'setup_mode'],
  [['oauth'], 'managed', { api_key: 'k', auth_type: ' Provider_OAuth' }, undefined],
  [['oauth'], 'managed', { api_key: 'k' }, 'setup_mode'],
])('with modes %j, "%s" and %j lacks %j', (modes, mode, managed, missing) => {
  expect(findMissingRequiredManagedField(profile(modes), managed, mode)?.id).toBe(missing)
})

it("judges an agent by its profile's preferred mode, and not at all without a profile", () => {
  expect(defaultSetupMode(profile(['', 'self']))).toBe('self')
  expect([profile(['self']), profile(), undefined].map((each) => isACPAgentConfigured({}, each))).toEqual([
    true,
    false,
    false,
  ])
})

it("saves the profile's fields, and keeps the rest of the metadata", () => {
  const agent = { metadata: { provider: 'pilot', managed: { api_key: 'k', retired: 'x' } } }
  expect(withACPAgentForm(agent, readACPAgentForm(agent, profile()))).toEqual({
    provider: 'pilot',
    managed: { base_url: '', api_key: 'k' },
  })
})

it('words the fields of the generic profile itself', () => {
  const field = { id: 'command', label: 'Program', help: 'What to start' }
  const words = (id: string) => [
    acpManagedFieldLabel({ id }, field, (key) => key),
    acpManagedFieldHelp({ id }, field),
  ]
  expect(words('ACP')).toEqual(['bots.settings.acpCommand', ''])
  expect(words('pilot')).toEqual(['Program', 'What to start'])
})
