/** The test whether a value is one of a fixed set of texts. */
export const oneOf =
  <Text extends string>(texts: readonly Text[]) =>
  (value: unknown): value is Text =>
    (texts as readonly unknown[]).includes(value)
