/** One field of a configuration, as the server describes it. Every property may be missing. */
export type ConfigSchemaField = {
  /** "textarea", "secret", "bool", "number" and "object" have controls of their own. */
  type?: string
  title?: string
  description?: string
  placeholder?: string
  example?: unknown
  multiline?: boolean
  readonly?: boolean
  /** The allowed texts. A list makes a select, whatever the type. */
  enum?: readonly string[]
  constraint?: { min?: number; max?: number; step?: number }
}
