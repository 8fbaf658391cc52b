/**
 * Offers no bindings; the empty export only marks it as a module.
 */
export {}
