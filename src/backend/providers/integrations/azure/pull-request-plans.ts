import { throwIfAllFailed } from '#common/collections/map-settled.ts'
import type { ProviderPullRequestRecord, ProviderPullRequestState } from '#common/providers/provider-records.ts'
import type { ProviderReadFailure } from '#common/providers/reads/read-metadata.ts'
import type { PullRequestRelationship } from '#common/providers/search-criteria.ts'
import { uniqueAzureNames } from '#backend/providers/clients/azure/model/addresses.ts'
import { readFailureEntry } from '#backend/providers/clients/core/read-failure.ts'
import type { AzureAccess } from './access.ts'
import type { AzureDirectory } from './directory.ts'

/** One list to read of a project or a repository, and which of its rows count. No row counts in two lists of a plan. */
export interface PlannedRead {
  key: string
  filters: { states: ProviderPullRequestState[]; authorLogin?: string; reviewerId?: string }
  select(records: readonly ProviderPullRequestRecord[]): ProviderPullRequestRecord[]
}

interface Person {
  id: string
  groupIds: ReadonlySet<string>
}

/**
 * Plans the lists that contain the pull requests with any of the relationships; without relationships, all pull
 * requests. The lists are grouped by organization in lower case. An organization where the user or their groups can't
 * be read is named in `failures`.
 */
export async function planPullRequestReads(
  access: AzureAccess,
  directory: AzureDirectory,
  organizations: readonly string[],
  relationships: readonly PullRequestRelationship[],
  states: ProviderPullRequestState[],
): Promise<{ byOrganization: Map<string, PlannedRead[]>; failures: ProviderReadFailure[] }> {
  const failures: ProviderReadFailure[] = []
  const fail = (resourceId: string, err: unknown) =>
    void failures.push(readFailureEntry({ providerId: access.token.providerId, resourceId }, err))

  async function plan(organization: string): Promise<PlannedRead[]> {
    if (relationships.length === 0) return [{ key: 'all', filters: { states }, select: (records) => [...records] }]
    const id = await access.getFilterUserId(organization)
    if (!id) throw new Error(`Azure DevOps did not say who the current user is in '${organization}'`)
    const needsGroups = relationships.includes('review-requested') && states.includes('OPEN')
    const groupIds = needsGroups
      ? await directory.getReviewerGroupIds(access, organization, id).catch((err: unknown) => fail(organization, err))
      : []
    const authored: PlannedRead = {
      key: 'author',
      filters: { states, authorLogin: id },
      select: (records) => [...records],
    }
    const reviewed = toAzureReviewerReads({ id, groupIds: new Set(groupIds) }, relationships, states)
    return relationships.includes('author') ? [authored, ...reviewed] : reviewed
  }

  const names = uniqueAzureNames(organizations)
  const outcomes = await Promise.allSettled(names.map(plan))
  throwIfAllFailed(outcomes)
  const byOrganization = new Map<string, PlannedRead[]>()
  for (const [index, name] of names.entries()) {
    const outcome = outcomes[index]
    if (outcome?.status === 'fulfilled') byOrganization.set(name.toLowerCase(), outcome.value)
    else fail(name, outcome?.reason)
  }
  return { byOrganization, failures }
}

/**
 * Plans the lists of requested reviews. Azure's filter for reviewers takes one id and ignores memberships. One list for
 * each group would make dozens of requests, so for a member of groups all open pull requests are read, and chosen here.
 */
function toAzureReviewerReads(
  me: Person,
  relationships: readonly PullRequestRelationship[],
  states: readonly ProviderPullRequestState[],
): PlannedRead[] {
  const wantsRequested = relationships.includes('review-requested')
  const wantsReviewed = relationships.includes('reviewed-by')
  if (!wantsRequested && !wantsReviewed) return []

  const concernsMe = ({ author, reviews }: ProviderPullRequestRecord) => {
    if (author?.id === me.id && relationships.includes('author')) return false
    const own = reviews?.find(({ reviewer }) => reviewer.id === me.id)
    if (own) return own.state === 'REVIEW_REQUESTED' ? wantsRequested : wantsReviewed
    return author?.id !== me.id && reviews?.some(({ isMyGroup, state }) => isMyGroup && state === 'REVIEW_REQUESTED')
  }
  const select = (records: readonly ProviderPullRequestRecord[]) =>
    records.map((record) => markMyGroupReviews(record, me.groupIds)).filter(concernsMe)

  const readsOpenWhole = me.groupIds.size > 0
  const byReviewer = states.filter((state) => state !== 'OPEN' || !readsOpenWhole)
  const reads: PlannedRead[] = []
  if (readsOpenWhole) reads.push({ key: 'groups', filters: { states: ['OPEN'] }, select })
  if (byReviewer.length > 0) reads.push({ key: 'reviewer', filters: { states: byReviewer, reviewerId: me.id }, select })
  return reads
}

function markMyGroupReviews(
  record: ProviderPullRequestRecord,
  groupIds: ReadonlySet<string>,
): ProviderPullRequestRecord {
  for (const review of record.reviews ?? []) if (groupIds.has(review.reviewer.id)) review.isMyGroup = true
  return record
}
