import { type ShallowRef, shallowRef } from 'vue'

/**
 * A value that each composer has in memory. It is kept here, since a pane ends with each change of bot.
 * Without a scope it belongs to the pane alone.
 */
export function heldByComposer<Value>(initial: Value) {
  const held = new Map<string, ShallowRef<Value>>()
  return (scope: string): ShallowRef<Value> => {
    const value = held.get(scope) ?? shallowRef(initial)
    if (scope) held.set(scope, value)
    return value
  }
}
