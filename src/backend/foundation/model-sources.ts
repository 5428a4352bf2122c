import { defaultModelSources, type ModelSources } from '#common/voice/model-sources.ts'
import { readMakerServices } from './maker-services.ts'

/** `ORVANE_MODEL_HUB_URL` names another hub, such as a mirror inside a company. */
export function readModelSources(env: NodeJS.ProcessEnv): ModelSources {
  const hub = env.ORVANE_MODEL_HUB_URL?.trim().replace(/\/+$/, '')
  return { hub: hub || defaultModelSources.hub, fileHost: readMakerServices(env).fileHost }
}
