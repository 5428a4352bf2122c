/*
 * Turns what a probe session reports into a capability record. The first snapshot gives the base,
 * and where options depend on the model, the session is switched through the other models to
 * collect theirs. A model that fails or is not reached in time is left out, and the record is
 * returned all the same.
 */
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { within } from '#backend/agents/sessions/chat/within.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AdapterCapabilities } from '#backend/storage/tables/adapter-capabilities.ts'
import { findModelOption, valuesOf } from '#common/agents/selection/config-options.ts'
import { recordOfSnapshot } from './merge-catalogs.ts'

/** How long going through all models may take; what is left over is learned when a session uses a model. */
const modelWalkMs = 10_000

/** What the agent of a probe session offers. */
export async function readModels(
  session: AcpAgentSession,
  adapter: AgentAdapter,
  logger: ScopedLogger,
): Promise<AdapterCapabilities> {
  const snapshot = session.getCapabilitiesSnapshot()
  const modelOption = findModelOption(snapshot.configOptions)
  const otherModels: Record<string, SessionConfigOption[]> = {}
  if (modelOption && adapter.probesEachModel && !snapshot.uniformModelOptions) {
    const deadline = performance.now() + modelWalkMs
    for (const { value: modelId } of valuesOf(modelOption)) {
      // All switches share one deadline: if the first ones took 7 seconds, the next may take at
      // most 3.
      const leftMs = deadline - performance.now()
      if (leftMs <= 0) break
      // The options of the current model are already in the first snapshot.
      if (modelId === snapshot.currentModelId) continue
      try {
        await within(leftMs, 'model switch', session.setConfigOption(modelOption.id, modelId))
        otherModels[modelId] = session.getCapabilitiesSnapshot().configOptions
      } catch (err) {
        // One refused or slow switch does not end the walk; the remaining models are still tried.
        logger.info('capability probe: the options of a model stay unknown', { adapterId: adapter.id, modelId, err })
      }
    }
  }
  return recordOfSnapshot(adapter.id, snapshot, new Date().toISOString(), otherModels)
}
