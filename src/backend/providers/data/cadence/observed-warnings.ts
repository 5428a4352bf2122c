/*
 * Holds warnings by provider in two maps, one for full reads and one for partial reads, and passes
 * their distinct union to `onChange` when a recorded result or a clear alters it. A caller takes a
 * ticket from `beginRead` before it starts reading and hands it back with the result. The ticket's
 * sequence comes from the same counter as retirements, so one comparison tells whether a late
 * result may still replace what is held.
 */
import { classifyProviderWarning, type ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import { providerIds as everyProviderId, type ProviderId } from '#common/providers/provider-ids.ts'
import { distinctWarnings } from '../records/warnings.ts'

/**
 * Numbered when a read begins, so order follows the start, not the finish. Another `generation`
 * voids the whole read, while `sequence` is compared provider by provider.
 */
export interface WarningRead {
  generation: number
  sequence: number
}

type Entries = Map<ProviderId, { sequence: number; warnings: ProviderWarning[] }>

/**
 * Keeps the warnings of the newest read of each provider's pull requests, but not refused sign-ins, which the read
 * health reports.
 */
export function createObservedPullRequestWarnings(onChange: (warnings: ProviderWarning[]) => void) {
  const [full, partial]: [Entries, Entries] = [new Map(), new Map()]
  const retiredAt = new Map<ProviderId, number>()
  let [generation, lastSequence, lastFull] = [0, 0, 0]

  // With a full read at 3 and a retirement at 5 this gives 5, so a result from a read that began
  // as 4 is ignored.
  const thresholdOf = (id: ProviderId) => Math.max(full.get(id)?.sequence ?? 0, retiredAt.get(id) ?? 0)
  const ownOf = (warnings: readonly ProviderWarning[], id: ProviderId) =>
    warnings.filter((warning) => warning.providerId === id && classifyProviderWarning(warning) !== 'auth')
  const merged = () => distinctWarnings(...[...full.values(), ...partial.values()].map(({ warnings }) => warnings))

  function announcing(change: () => void): void {
    // Compared by content, so a read that finds the same warnings again notifies nobody.
    const before = JSON.stringify(merged())
    change()
    const warnings = merged()
    if (JSON.stringify(warnings) !== before) onChange(warnings)
  }

  function retireReads(providerIds?: readonly ProviderId[]): void {
    // Without ids, all outstanding tickets become void at once. Warnings already held stay until
    // `clear` or a newer read.
    if (!providerIds) generation++
    for (const id of providerIds ?? []) retiredAt.set(id, ++lastSequence)
  }

  return {
    retireReads,
    beginRead: (): WarningRead => ({ generation, sequence: ++lastSequence }),
    recordFull(
      read: WarningRead,
      warnings: readonly ProviderWarning[],
      providerIds: readonly ProviderId[] = everyProviderId,
    ): void {
      const { sequence } = read
      // An older full read that ends late is dropped whole. Equal numbers pass, so one read may
      // record in several steps.
      if (read.generation !== generation || sequence < lastFull) return
      lastFull = sequence
      announcing(() => {
        // Providers that were read without warnings get an empty entry, which replaces their old
        // warnings.
        for (const id of new Set([...providerIds, ...warnings.map(({ providerId }) => providerId)])) {
          if (thresholdOf(id) > sequence) continue
          full.set(id, { sequence, warnings: ownOf(warnings, id) })
          // A partial read that began after this full one survives: full 7 removes partial 6 but
          // not partial 9.
          if ((partial.get(id)?.sequence ?? 0) <= sequence) partial.delete(id)
        }
      })
    },
    recordPartial(
      read: WarningRead,
      results: ReadonlyMap<ProviderId, { warnings: ProviderWarning[] } | undefined>,
    ): void {
      const { sequence } = read
      if (read.generation !== generation) return
      announcing(() => {
        for (const [id, result] of results) {
          const isNewest = sequence > Math.max(thresholdOf(id), partial.get(id)?.sequence ?? 0)
          if (result && isNewest) partial.set(id, { sequence, warnings: ownOf(result.warnings, id) })
        }
      })
    },
    clear: (providerId?: ProviderId): void => {
      // Retiring comes first, so that a read begun from within `onChange` counts as newer than the
      // clear.
      retireReads(providerId && [providerId])
      announcing(() => {
        for (const id of providerId ? [providerId] : everyProviderId)
          for (const entries of [full, partial]) entries.delete(id)
      })
    },
  }
}
