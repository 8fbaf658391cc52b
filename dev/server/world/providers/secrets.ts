/**
 * Masks secrets: only their end leaves the server. A write that has no secret, or the masked one, keeps the stored one.
 */
type Config = Record<string, unknown>

/**
 * A secret stored under any other key passes through unmasked, so a form with a new kind of secret
 * field needs its key added here.
 */
const SECRET_KEYS = ['api_key', 'api_token', 'secret_id', 'secret_key', 'access_key', 'app_key']

/**
 * Nine characters such as "abcdefghi" become "********fghi"; eight or fewer show asterisks alone.
 */
const mask = (secret: unknown) => `********${String(secret).length > 8 ? String(secret).slice(-4) : ''}`
const headersOf = (config: Config) => Object.entries((config.headers ?? {}) as Config)

export function withMaskedSecrets(config: Config): Config {
  const masked = { ...config }
  for (const key of SECRET_KEYS) {
    if (config[key]) masked[key] = mask(config[key])
  }
  if (config.headers) {
    masked.headers = Object.fromEntries(headersOf(config).map(([name, value]) => [name, mask(value)]))
  }
  return masked
}

export function withKeptSecrets(given: Config, stored: Config = {}): Config {
  const config = { ...given }
  for (const key of SECRET_KEYS) {
    // An empty value counts as not given, so it can't clear a stored key.
    if (stored[key] && (!given[key] || given[key] === mask(stored[key]))) config[key] = stored[key]
  }
  // A header missing from the given set is dropped; a masked value brings back the stored one of
  // the same name.
  if (given.headers) {
    const before = new Map(headersOf(stored))
    config.headers = Object.fromEntries(
      headersOf(given).map(([name, value]) => [
        name,
        before.has(name) && value === mask(before.get(name)) ? before.get(name) : value,
      ]),
    )
  }
  return config
}
