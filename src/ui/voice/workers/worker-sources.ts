import { parseModelSources, type ModelSources } from '#common/voice/model-sources.ts'

/**
 * Reads where the models come from. The page passes this as the worker's name, because a worker can't read the page.
 */
export const readWorkerSources = (): ModelSources => parseModelSources(self.name)

/** Whether the application caches the models for all of its windows. */
export const hasHostModels = (): boolean => new URL(self.location.href).searchParams.get('host-model-cache') === '1'
