/** The registry of keyboard commands: components offer handlers, which the keyboard and the native menu run. */
import {
  getCurrentInstance,
  hasInjectionContext,
  inject,
  type InjectionKey,
  onActivated,
  onDeactivated,
  onScopeDispose,
} from 'vue'
import type { AppKeyboardCommand } from '@shared/keyboard-commands'

export * from '@shared/keyboard-commands'

/** True claims the command; anything else lets the next handler have it. */
export type KeyboardCommandHandler = () => unknown

type CommandSource = {
  onKeyboardCommand(listener: (command: AppKeyboardCommand) => void): (() => void) | void
}

export type KeyboardCommandRegistry = ReturnType<typeof createKeyboardCommandRegistry>
export const KEYBOARD_REGISTRY: InjectionKey<KeyboardCommandRegistry> = Symbol('tavroai:keyboard-registry')

export function createKeyboardCommandRegistry(
  canDispatch: (command: AppKeyboardCommand) => boolean = () => true,
) {
  const handlers = new Map<AppKeyboardCommand, Set<KeyboardCommandHandler>>()

  function register(command: AppKeyboardCommand, handler: KeyboardCommandHandler): () => void {
    const offered = handlers.get(command) ?? new Set()
    handlers.set(command, offered.add(handler))
    return () => void offered.delete(handler)
  }

  /** Returns true when no other listener should act on the key: a command that may not run now counts as handled. */
  function dispatch(command: AppKeyboardCommand): boolean {
    if (!canDispatch(command)) return true
    for (const handler of handlers.get(command) ?? []) {
      if (handler() === true) return true
    }
    return false
  }

  /** Runs the commands that the shell's menu sends. */
  function connect(shell: CommandSource, onUnhandled?: (command: AppKeyboardCommand) => void): () => void {
    const disconnect = shell.onKeyboardCommand((command) => {
      if (!dispatch(command)) onUnhandled?.(command)
    })
    return disconnect ?? (() => {})
  }

  return { register, dispatch, connect }
}

/** A handler that can be offered and withdrawn any number of times. */
export function createScopedKeyboardBinding(
  registry: Pick<KeyboardCommandRegistry, 'register'>,
  command: AppKeyboardCommand,
  handler: KeyboardCommandHandler,
) {
  let unregister: (() => void) | undefined
  return {
    bind() {
      unregister ??= registry.register(command, handler)
    },
    unbind() {
      unregister?.()
      unregister = undefined
    },
  }
}

/** Offers a handler while the component is there; one that is kept alive in the background claims nothing. */
export function useKeyboardCommand(command: AppKeyboardCommand, handler: KeyboardCommandHandler) {
  const registry = hasInjectionContext() ? inject(KEYBOARD_REGISTRY, undefined) : undefined
  if (!registry) return
  const { bind, unbind } = createScopedKeyboardBinding(registry, command, handler)
  bind()
  onScopeDispose(unbind, true)
  if (!getCurrentInstance()) return
  onActivated(bind)
  onDeactivated(unbind)
}
