/** The lookup in the text catalogs, for rules that make a text outside a component. */
export interface Translate {
  (key: string): string
  (key: string, named: Record<string, unknown>): string
  (key: string, named: Record<string, unknown>, plural: number): string
}
