/*
 * Checks the wording of the model menu and the warning about attached PDFs, both as plain
 * functions without a component. Each case overrides a few fields of a base input, which stands
 * for a codex agent with one model and nothing chosen. The labels are compared as translated text,
 * the warnings as catalog keys.
 */
import { expect, it } from 'vitest'
import { externalCatalog } from '@/composables/useAgentModelCatalog'
import { translate } from '../../../components/chat-view.fixtures'
import { describeModelChoice, type ModelChoiceInput } from './model-choice'
import { pdfWarningFor } from './pdf-warning'

/**
 * One effort whose name only repeats its id, one with a name of its own, and a blank one that must
 * be dropped.
 */
const efforts = [{ id: 'high', name: 'high' }, { id: 'x', name: 'Most' }, { id: ' ' }]
/**
 * The model can be found by either id, so "v9" is shown as "Best" too.
 */
const agentModels = [
  { id: 'best', resolved_model_id: 'v9', name: 'Best', default: true, reasoning_efforts: efforts },
]
const reasoning = { supported: true, can_disable: true, efforts: ['low'], default_effort: 'low' }
const native = { runtime: 'model', isNative: true, reasoning }

const describe = (given: Partial<ModelChoiceInput>) =>
  describeModelChoice(
    {
      runtime: 'codex',
      isNative: false,
      catalog: externalCatalog({ models: agentModels }, ''),
      modelId: '',
      effort: '',
      botModelId: '',
      reasoning: undefined,
      isCatalogLoading: false,
      isResolving: false,
      ...given,
    },
    translate,
  )

// An effort that the agent does not list adds nothing to the label, while the platform's own model
// falls back from "max" to its default, "low".
it.each([
  [{}, 'Best'],
  [{ modelId: 'v9', effort: 'high' }, 'Best · High'],
  [{ modelId: 'next', effort: 'unknown' }, 'next'],
  [{ catalog: externalCatalog(undefined, '') }, 'Model'],
  [{ runtime: 'acp_agent' }, 'Default'],
  [{ ...native, modelId: 'best', effort: 'max' }, 'Best · Low'],
  [{ ...native, modelId: 'best', effort: 'none' }, 'Best'],
  [{ ...native, reasoning: undefined, modelId: 'deleted' }, 'Unavailable'],
  [{ ...native, reasoning: undefined, isResolving: true }, 'Loading...'],
  [{ ...native, reasoning: undefined }, 'None'],
])('words the choice, case %#', (given, label) => {
  expect(describe(given).modelTriggerLabel).toBe(label)
})

it("offers an agent's defaults as entries of their own", () => {
  const { noneLabel, reasoningOptions } = describe({})
  expect(noneLabel).toBe('Default (Best)')
  expect(reasoningOptions?.map(({ label }) => label)).toEqual(['Default', 'High', 'Most'])
  // Only codex gets the extra default entry, so High and Most remain here.
  expect(describe({ runtime: 'claude-code' }).reasoningOptions).toHaveLength(2)
})

// The limit is 12 * 1024 * 1024 = 12,582,912 bytes, and a file of just that size passes. In the
// first case the file is too large as well, but missing support is told first.
it.each([
  [['text'], { name: 'a.PDF', type: '', size: 2e7 }, 'chat.pdfUnsupportedByModel'],
  [['text'], { name: 'a.png', type: 'image/png', size: 2e7 }, undefined],
  [['pdf'], { name: 'a', type: 'application/pdf', size: 12_582_913 }, 'chat.pdfTooLargeForNative'],
  [['pdf'], { name: 'a.pdf', type: '', size: 12_582_912 }, undefined],
])('tells when a model that reads %j will not see %j', (input, file, warning) => {
  expect(pdfWarningFor([file], { model_id: 'm', config: { modalities: { input } } })).toBe(warning)
})
