import { ChunkIterator } from '#common/collections/iterators.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { IssueEtagFields } from '../frame/etag-fields.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'

/** Where a target's fields are read, or why they aren't. Targets with the same group and name share one read. */
export type EtagSlot = { group: string; name: string } | { refusal: Error; isFailure: boolean }

export interface EtagChunk {
  /** The fields for a name; undefined when the answer lacks it. Throws for a record that can't be read. */
  find(name: string): IssueEtagFields | undefined
  /** Whether the tracker reported errors beside its answer. */
  hasErrors?: boolean
}

/**
 * Reads the fields by which changes are noticed, for a batch. Undefined when it only found that issues were missing:
 * they may have moved, and only a full read follows a move.
 */
export async function readEtagBatch(
  slots: readonly EtagSlot[],
  read: {
    chunkSize: number
    chunk(group: string, names: string[]): Promise<EtagChunk>
    missing(group: string, name: string): string
  },
): Promise<SettledItem<IssueEtagFields>[] | undefined> {
  const placed = slots.filter((slot) => 'group' in slot)
  const chunks = [...Map.groupBy(placed, ({ group }) => group)].flatMap(([group, members]) =>
    Array.from(new ChunkIterator([...new Set(members.map(({ name }) => name))], read.chunkSize), (names) => ({
      group,
      names,
    })),
  )
  const outcomes = await mapSettledWithConcurrency(chunks, providerConcurrency, ({ group, names }) =>
    read.chunk(group, names),
  )
  const outcomeOf = new Map(
    chunks.flatMap(({ group, names }, index) => names.map((name) => [`${group}\0${name}`, outcomes[index]])),
  )

  let hasLearned = outcomes.some((outcome) => outcome.status === 'rejected' || outcome.value.hasErrors)
  const items = slots.map((slot): SettledItem<IssueEtagFields> => {
    if ('refusal' in slot) {
      hasLearned ||= slot.isFailure
      return { status: 'rejected', reason: slot.refusal }
    }
    const outcome = outcomeOf.get(`${slot.group}\0${slot.name}`)
    if (outcome?.status === 'rejected') return outcome
    try {
      const value = outcome?.value.find(slot.name)
      if (!value) return { status: 'rejected', reason: new Error(read.missing(slot.group, slot.name)) }
      hasLearned = true
      return { status: 'fulfilled', value }
    } catch (reason) {
      hasLearned = true
      return { status: 'rejected', reason }
    }
  })
  return hasLearned ? items : undefined
}
