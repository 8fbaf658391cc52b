import type { Model, Provider } from '@tavro/sdk'
import type { ListboxRow } from '@/composables/useListboxKeyboard'
import { getModelDescription, matchesModelSearch, modelNameOf, modelValueOf } from '@/utils/models'

export interface ModelOption {
  value: string
  label: string
  description?: string
}
export type ModelRow = ListboxRow<ModelOption, string>

const groupOf = (model: Model) => model.provider_id ?? ''

/** The rows of a model list, by provider. The pinned model and its provider come first. */
export function buildModelRows(given: {
  models: readonly Model[]
  providers: readonly Provider[]
  search: string
  pinned: string
  noneLabel?: string
}): ModelRow[] {
  const pinned = given.models.find((model) => modelValueOf(model) === given.pinned)
  const groups = new Map<string, Model[]>(pinned ? [[groupOf(pinned), []]] : [])
  for (const model of given.models) {
    const members = groups.get(groupOf(model)) ?? []
    groups.set(groupOf(model), members)
    if (!matchesModelSearch(given.search, [model.name, model.model_id, getModelDescription(model.config)]))
      continue
    if (model === pinned) members.unshift(model)
    else members.push(model)
  }

  const rows: ModelRow[] = []
  let posinset = 0
  function addItem(key: string, option: ModelOption) {
    posinset += 1
    rows.push({ type: 'item', key, option, posinset })
  }

  if (given.noneLabel) addItem('none', { value: '', label: given.noneLabel })
  for (const [providerId, members] of groups) {
    if (providerId && groups.size > 1 && members.length > 0) {
      const name = given.providers.find(({ id }) => id === providerId)?.name
      rows.push({ type: 'header', key: `header:${providerId}`, group: name || providerId })
    }
    for (const model of members) {
      const value = modelValueOf(model)
      addItem(value, { value, label: modelNameOf(model), description: getModelDescription(model.config) })
    }
  }
  return rows
}
