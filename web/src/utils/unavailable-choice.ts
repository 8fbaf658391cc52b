const UUID = /^[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}$/i

/**
 * Whether a value that matches no option is shown as "Unavailable". While the options are on their way a name can
 * stand for itself, but nobody can read an id.
 */
export const isUnavailableChoice = (value: string, options: readonly unknown[]) =>
  value !== '' && (options.length > 0 || UUID.test(value))
