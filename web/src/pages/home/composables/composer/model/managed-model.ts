/** Whether the pane's model is one of the platform's own: the advice under a failed reply depends on it. */
import { inject, type InjectionKey, provide } from 'vue'

type IsManaged = () => boolean | undefined

const managedModelKey: InjectionKey<IsManaged> = Symbol('managed-model')

export const provideManagedModel = (isManaged: IsManaged) => provide(managedModelKey, isManaged)

export const useManagedModel = () => inject(managedModelKey, () => undefined)
