const UUID = /^[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}$/i

/**
 * Whether a value that matches no option is shown as "Unavailable". While the options are loading, a name is shown as
 * it is, but an id would tell the user nothing.
 */
export const isUnavailableChoice = (value: string, options: readonly unknown[]) =>
  value !== '' && (options.length > 0 || UUID.test(value))
