/** Stands in for a part of the chat core that is still to come, so that the others can be typed against it. */
export function notBuiltYet(name: string, ..._arguments: unknown[]): never {
  throw new Error(`${name} is not built yet`)
}
