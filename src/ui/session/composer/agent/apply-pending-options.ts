/*
 * Lays choices that are still pending over a session record. Gaps in the record are first filled
 * from the capability catalog, then each pending value replaces the current value of its option,
 * and the mode is settled last.
 */
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import { withValue, type OptionValue } from '#common/agents/selection/config-options.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { applyCapabilityCatalog } from '#ui/session/data/capabilities/apply-catalog.ts'

interface Pending {
  pendingMode: string | null
  pendingConfig: Readonly<Record<string, OptionValue>>
  /** What the agent is known to offer, for a session that reports no options now. */
  cache: ModelCatalog | null | undefined
}

/** The session's record with the choices that the agent hasn't confirmed yet. */
export function applyPendingOptions(
  session: SessionRecord,
  { cache, pendingConfig, pendingMode }: Pending,
): SessionRecord {
  const { availableModes = [], configOptions = [] } = session
  const isSettled = pendingMode === null && Object.keys(pendingConfig).length === 0
  // Both lists have to be filled for this shortcut, because an empty one must still be completed
  // from `cache`. The same object comes back, so comparisons by reference see no change.
  if (isSettled && configOptions.length > 0 && availableModes.length > 0) return session

  const { configOptions: _options, currentModeId, ...completed } = applyCapabilityCatalog(session, cache)
  // A pending value of the wrong type is passed over: 'high' for a boolean option leaves that
  // option as it was.
  const options = (_options ?? []).map((option) => {
    const value = pendingConfig[option.id]
    return value !== undefined && fits(option, value) ? withValue(option, value) : option
  })
  // The pending mode wins over the record's own, and the cached one is the last resort.
  const modeId = pendingMode ?? currentModeId ?? cache?.currentModeId
  return {
    ...completed,
    availableModes: availableModes.length > 0 ? availableModes : (cache?.availableModes ?? []),
    ...(modeId && { currentModeId: modeId }),
    ...(options.length > 0 && { configOptions: options }),
  }
}

const fits = ({ type }: SessionConfigOption, value: OptionValue) =>
  type === 'boolean' ? typeof value === 'boolean' : typeof value === 'string'
