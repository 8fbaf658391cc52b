/**
 * Has no bindings to offer; the empty export makes it a module.
 */
export {}
