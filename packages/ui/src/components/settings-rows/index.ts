/**
 * An empty export, there to make this a module without bindings.
 */
export {}
