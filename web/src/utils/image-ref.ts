const DEFAULT_REGISTRY = /^docker\.io\/(library\/)?/

/** An image reference as people write it: without the registry and the namespace that go without saying. */
export const shortenImageRef = (reference: string | null | undefined) =>
  (reference ?? '').trim().replace(DEFAULT_REGISTRY, '')
