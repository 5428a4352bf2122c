import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ListAnswer } from '#common/providers/read-answers.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { BranchCoordinate } from '#backend/providers/integrations/git-host/hook-types.ts'
import { toPullRequestRows } from '../records/pull-request-rows.ts'
import { toProviderWarnings } from '../records/warnings.ts'
import type { BackendCore } from './core.ts'
import { coverageOfTarget, scopeOf, targetsServing } from './read-targets.ts'
import { staleList } from './row-pages.ts'

export interface BranchLookupRequest {
  providerId: ProviderId
  /** The address of a self-hosted provider. */
  host?: string
  targets: (BranchCoordinate & { key: string })[]
}

/** The found pull requests. A target without a lookup could not be read. */
export interface BranchLookupAnswer extends ListAnswer {
  /** False when there is no connection to ask. */
  supported: boolean
  lookups: { key: string; pullRequests: ProviderPullRequestRow[] }[]
}

/** Finds the pull requests whose head is a branch, in any state and by anybody, the last updated first. */
export function lookUpBranchPullRequests(
  core: BackendCore,
  { providerId, host, targets: branches }: BranchLookupRequest,
): Promise<BranchLookupAnswer> {
  const unanswered = { supported: true, lookups: [], warnings: [] }
  const options = { reads: (id: ProviderId) => id === providerId, stale: { ...unanswered, ...staleList } }
  return core.guarded<BranchLookupAnswer>(options, async ({ manager, targets }) => {
    const [target, ...others] = targetsServing(targets, host)
    if (!target || others.length > 0) return { ...unanswered, supported: false }
    const failed = coverageOfTarget(target, 'failed')
    async function read(): Promise<BranchLookupAnswer> {
      const answer = await manager.getPullRequestsForBranches({ ...scopeOf(target!), targets: branches })
      const lookups = answer.items.flatMap(({ key, pullRequests }) => {
        const { rows, dropped } = toPullRequestRows(pullRequests, providerId)
        return dropped > 0 ? [] : [{ key, pullRequests: rows }]
      })
      const coverage = lookups.length > 0 ? {} : failed
      return { supported: answer.supported, lookups, warnings: toProviderWarnings(answer.warnings), ...coverage }
    }
    return core.gated('branch lookup', target, read, (warning) => ({ ...unanswered, warnings: [warning], ...failed }))
  })
}
