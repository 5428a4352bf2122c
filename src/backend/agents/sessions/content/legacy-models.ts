/*
 * Turns an unknown value into a checked list of models with a current one, leaving out entries
 * without a usable id.
 */
import { isRecord, textOf } from '#common/json/read.ts'

export interface LegacyModelState {
  availableModels: { modelId: string; name: string; description: string | null }[]
  currentModelId: string
}

/** Reads the models of agents that know no configuration options yet. */
export function readLegacyModelState(value: unknown): LegacyModelState | undefined {
  if (!isRecord(value) || !Array.isArray(value.availableModels)) return undefined
  const availableModels = value.availableModels.flatMap((model: unknown) => {
    const modelId = isRecord(model) && textOf(model.modelId)
    if (!isRecord(model) || !modelId) return []
    const description = typeof model.description === 'string' ? model.description : null
    return [{ modelId, name: textOf(model.name) ?? modelId, description }]
  })
  const [first] = availableModels
  // With no usable model, `first` and so the result are undefined. A current id that reads as text
  // is kept without a look at the list.
  return first && { availableModels, currentModelId: textOf(value.currentModelId) ?? first.modelId }
}
