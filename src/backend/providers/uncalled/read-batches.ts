import { isGitHostProvider, type ProviderId } from '#common/providers/provider-ids.ts'

type Settle = (ok: boolean, answered: readonly ProviderId[]) => boolean

/** Tells whether several overlapping reads of pull requests were all successful, once the last of them has ended. */
export function createReadBatchTracker(currentEpoch: () => number) {
  const newBatch = (epoch: number) => ({
    epoch,
    allGood: true,
    begun: new Set<ProviderId>(),
    answered: new Set<ProviderId>(),
    reads: new Set<{ providerIds: ProviderId[] }>(),
  })
  let batch = newBatch(currentEpoch())

  return {
    begin(providerIds: readonly ProviderId[]): Settle {
      const read = { providerIds: providerIds.filter(isGitHostProvider) }
      if (read.providerIds.length === 0) return () => false
      if (batch.reads.size === 0 || batch.epoch !== currentEpoch()) batch = newBatch(currentEpoch())
      for (const id of read.providerIds) batch.begun.add(id)
      batch.reads.add(read)
      return (ok, answered) => {
        if (!batch.reads.delete(read) || batch.epoch !== currentEpoch()) return false
        batch.allGood &&= ok
        for (const id of answered) batch.answered.add(id)
        return batch.reads.size === 0 && batch.allGood && batch.answered.isSubsetOf(batch.begun)
      }
    },
    /** Starts a new batch, unless the change concerns none of the running reads. */
    reset(epoch: number, providerIds?: readonly ProviderId[]): void {
      const isConcerned =
        !providerIds || batch.reads.values().some((read) => read.providerIds.some((id) => providerIds.includes(id)))
      if (isConcerned) batch = newBatch(epoch)
      else batch.epoch = epoch
    },
  }
}
