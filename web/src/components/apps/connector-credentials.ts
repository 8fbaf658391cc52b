/** The fields of a connector's way of signing in, as the broker's catalog describes them. */
import type { ConnectorAuthMethod, ConnectorCredentialField } from '@tavro/sdk'

export type AuthPhase = 'idle' | 'submitting' | 'awaiting-oauth'
export type CredentialField = ConnectorCredentialField & { key: string; label: string }

export function credentialFieldsOf(method: ConnectorAuthMethod | undefined): CredentialField[] {
  if (method?.type === 'oauth2') return []
  return (method?.credential_fields ?? []).flatMap(({ key, label, ...field }) =>
    key ? [{ ...field, key, label: label || key }] : [],
  )
}

function matchesPattern(value: string, pattern: string): boolean {
  try {
    return new RegExp(pattern).test(value)
  } catch {
    // The broker writes patterns in its own dialect, and checks the value itself.
    return true
  }
}

/** The catalog key of what is wrong with a trimmed value. */
export function credentialProblem(
  { required, pattern }: ConnectorCredentialField,
  value: string,
): string | undefined {
  if (value === '') return required ? 'connectors.validation.fieldRequired' : undefined
  return pattern && !matchesPattern(value, pattern) ? 'connectors.validation.fieldInvalid' : undefined
}
