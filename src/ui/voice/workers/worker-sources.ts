import { parseModelSources, type ModelSources } from '#common/voice/model-sources.ts'

/** Whoever starts a worker puts this into its name, because a worker sees no page that it could be read from. */
export const readWorkerSources = (): ModelSources => parseModelSources(self.name)

/** The application keeps the models for all of its windows. */
export const hasHostModels = (): boolean => new URL(self.location.href).searchParams.get('host-model-cache') === '1'
