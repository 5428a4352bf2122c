import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { BranchLookupAnswer } from '#backend/providers/data/backend/branch-lookups.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import { readFailure } from '#backend/providers/data/records/read-failures.ts'
import type { BranchCoordinate } from '#backend/providers/integrations/git-host/hook-types.ts'
import { batchLookupsByTarget, resolveInChunks } from './chunks.ts'
import { createLookupHolds, type HoldHandle, type HoldOptions } from './lookup-holds.ts'

export interface BranchLookup {
  providerId: ProviderId
  /** The address of a self-hosted provider. */
  host?: string
  target: BranchCoordinate
}

/** The pull requests of a branch. `unasked`: there is no connection for the repository. */
export type BranchReadResult =
  | { status: 'proven'; pullRequests: ProviderPullRequestRow[] }
  | { status: 'failed'; error: unknown }
  | { status: 'unasked' }

export interface BranchReadOptions extends HoldOptions {
  /** The branches to which `forceRefresh` is limited. */
  forceBranches?: ReadonlySet<string>
}

export interface BranchReads {
  /** Reads the pull requests of branches. Never fails. */
  read(lookups: readonly BranchLookup[], options?: BranchReadOptions): Promise<Map<BranchLookup, BranchReadResult>>
  /** The last answer for a branch, when a host takes too long. It may be older than what `read` would still use. */
  lastAnswer(lookup: BranchLookup): BranchReadResult
  expireBranchPullRequests(branches: Iterable<string>): void
  clear(): void
}

/**
 * How long answers are used. Pushes, writes and changes in the person's list of open pull requests end this earlier.
 */
export const branchPullRequestsTtlMs = 5 * 60_000

const memoKeyOf = ({ providerId, host, target: { owner, repo, project, headOwner, branch } }: BranchLookup) =>
  JSON.stringify([providerId, host, owner, repo, project, headOwner]).toLowerCase() + branch

/** Reads the pull requests of branches, up to a hundred branches with one request. */
export function createBranchReads(provider: Pick<ProviderReads, 'lookUpBranchPullRequests'>): BranchReads {
  const holds = createLookupHolds<ProviderPullRequestRow[]>()
  const handlesByBranch = new Map<string, Map<string, HoldHandle>>()
  const lastProven = new Map<string, BranchReadResult>()

  function request(lookups: BranchLookup[], options: HoldOptions): void {
    for (const group of Map.groupBy(lookups, ({ providerId, host }) => `${providerId} ${host}`).values()) {
      const { providerId, host } = group[0]!
      let after: Promise<unknown> | undefined
      for (const batch of batchLookupsByTarget(group)) {
        after = resolveInChunks({
          entries: batch.map((lookup) => [memoKeyOf(lookup), lookup.target] as const),
          holds,
          options,
          after,
          ttlMs: branchPullRequestsTtlMs,
          send: (targets) => provider.lookUpBranchPullRequests({ providerId, host, targets }),
          toValue: ({ pullRequests }: { pullRequests: ProviderPullRequestRow[] }) => pullRequests,
          onMissing({ supported, warnings }: BranchLookupAnswer) {
            if (supported) throw readFailure(providerId, warnings)
          },
          onRegistered: ({ branch }, memoKey, handle) =>
            handlesByBranch.set(branch, (handlesByBranch.get(branch) ?? new Map()).set(memoKey, handle)),
        })
      }
    }
  }

  async function read(lookups: readonly BranchLookup[], { forceBranches, ...options }: BranchReadOptions = {}) {
    const generation = holds.generation()
    const optionsOf = ({ target }: BranchLookup) => (forceBranches?.has(target.branch) === false ? {} : options)
    const distinct = new Map(lookups.map((lookup) => [memoKeyOf(lookup), lookup]))
    const missing = [...distinct].flatMap(([key, lookup]) => (holds.holds(key, optionsOf(lookup)) ? [] : [lookup]))
    request(missing, options)

    async function takeAnswer(lookup: BranchLookup): Promise<[BranchLookup, BranchReadResult]> {
      try {
        const pullRequests = await holds.lookup(memoKeyOf(lookup), {}, 0, async () => undefined)
        if (!pullRequests) return [lookup, { status: 'unasked' }]
        const proven: BranchReadResult = { status: 'proven', pullRequests }
        if (holds.generation() === generation) lastProven.set(memoKeyOf(lookup), proven)
        return [lookup, proven]
      } catch (error) {
        return [lookup, { status: 'failed', error }]
      }
    }
    const results = new Map(await Promise.all(lookups.map(takeAnswer)))
    if (holds.generation() === generation) return results
    // Chunks that a reset has called off were not answered, which must not pass for "nobody can be asked".
    return new Map([...results].map(([lookup, result]) => [lookup, overtaken(lookup, result)]))
  }

  return {
    read,
    lastAnswer: (lookup) =>
      lastProven.get(memoKeyOf(lookup)) ?? { status: 'failed', error: readFailure(lookup.providerId, []) },
    expireBranchPullRequests(branches) {
      for (const branch of branches) {
        for (const handle of handlesByBranch.get(branch)?.values() ?? []) handle.release()
        handlesByBranch.delete(branch)
      }
    },
    clear() {
      holds.clear()
      handlesByBranch.clear()
      lastProven.clear()
    },
  }
}

const overtaken = ({ providerId }: BranchLookup, result: BranchReadResult): BranchReadResult =>
  result.status === 'unasked' ? { status: 'failed', error: readFailure(providerId, []) } : result
