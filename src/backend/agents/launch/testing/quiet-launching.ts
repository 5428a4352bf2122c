import type { AgentLaunchingOptions } from '../agent-launching.ts'
import { createOrganisationCaps } from '../caps/organisation-caps.ts'
import type { AdapterCapabilityCache } from '../catalogue/capability-cache.ts'

/** Stand-ins for what `createAgentLaunching` needs of higher floors, for tests that have nothing to say about it. */
export const quietLaunchingOptions = {
  // A test that makes accounts gives a folder of its own.
  dataDir: '/nonexistent',
  fetch: () => Promise.reject(new Error('Tests reach no service')),
  version: '1.0.0',
  activeOrgPolicy: () => null,
  mayRunCodeOf: async () => true,
} satisfies Partial<AgentLaunchingOptions>

export const noOrganisation = createOrganisationCaps({ activePolicy: () => null, catalogOf: () => undefined })

/** A cache that knows nothing, so that a session learns everything from its own agent. */
export const nothingCached: Pick<AdapterCapabilityCache, 'cached' | 'cachedCommands' | 'observeSession'> = {
  cached: () => undefined,
  cachedCommands: () => [],
  observeSession: () => ({ noteDefaults() {}, noteOptions() {}, noteCommands() {} }),
}
