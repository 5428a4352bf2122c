import type { ModelCatalog } from '#common/agents/capabilities.ts'
import { resolveConfigOptions } from '#common/agents/selection/resolve-config-options.ts'
import type { SessionRecord } from '#common/session/record.ts'

const filled = new WeakMap<SessionRecord, { catalog: ModelCatalog; record: SessionRecord }>()

/**
 * Adds the agent's known options to a session that reports none, because its agent is asleep or runs in a terminal. The
 * same record and catalogue give the same object.
 */
export function applyCapabilityCatalog(
  session: SessionRecord,
  catalog: ModelCatalog | null | undefined,
): SessionRecord {
  if (!catalog || session.configOptions?.length) return session
  const before = filled.get(session)
  if (before?.catalog === catalog) return before.record

  const { observed = {}, overrides } = session
  const found = resolveConfigOptions(catalog, overrides, observed)
  const record: SessionRecord = {
    ...session,
    availableModes: session.availableModes?.length ? session.availableModes : found.availableModes,
    ...(found.configOptions.length > 0 && { configOptions: found.configOptions }),
  }
  const currentModeId = session.currentModeId ?? found.currentModeId
  if (currentModeId) record.currentModeId = currentModeId
  filled.set(session, { catalog, record })
  return record
}
