/*
 * Decides which pull requests are a task's own work, and which of its worktree branches each
 * belongs to. Worktree entries become units; each unit first takes the correlated pull requests of
 * its own checkout, then the live links that fit it. The result carries the units with what they
 * own, a merged list without duplicates, and the links that merely refer to the work.
 */
import { linkUrlKey, pullRequestLinkKeys } from '#common/providers/addresses/link-keys.ts'
import type { CorrelatedPullRequest, PullRequestCheckout } from '../correlations.ts'
import { pullRequestStatus, type PullRequestMarks, type PullRequestStatus } from '../link-status.ts'
import type { EvidenceContext, EvidenceTask } from './evidence.ts'
import { createSetAsideLinkMatcher } from './set-aside-links.ts'
import { branchKey, unitsOfWorktreeEntry, type WorkUnit } from './units.ts'

export interface OwnedPullRequest {
  url: string
  status: PullRequestStatus
}

export interface OwningUnit extends WorkUnit {
  owned: OwnedPullRequest[]
}

export interface Ownership {
  units: OwningUnit[]
  all: OwnedPullRequest[]
  /** Linked pull requests that only refer to the work. */
  referenceOnlyUrls: string[]
}

type PrLink = EvidenceTask['prLinks'][number]

export const pullRequestKey = (url: string): string => linkUrlKey(url, 'pr')

const toOwned = (pullRequest: PullRequestMarks & { url: string }): OwnedPullRequest => ({
  url: pullRequest.url,
  status: pullRequestStatus(pullRequest),
})

/**
 * For a repeated key the last one wins, but it keeps the place of the first.
 */
const distinct = (owned: OwnedPullRequest[]) => [
  ...new Map(owned.map((one) => [pullRequestKey(one.url), one])).values(),
]

/** A link may still have the address from before its repository was renamed. */
const keysOf = ({ entry, linkUrls }: CorrelatedPullRequest) => [entry.pullRequest.url, ...linkUrls].map(pullRequestKey)

const correlatedOf = (unit: WorkUnit) => unit.live?.correlation?.pullRequests ?? []

/**
 * A missing checkout matches no unit.
 */
const hasCheckout = (unit: WorkUnit, checkout: PullRequestCheckout | undefined) =>
  checkout?.worktreeId === unit.worktreeId && unit.branches.has(branchKey(checkout.branch) ?? '')

/**
 * A link without a repository is taken to be in the unit's own, so its branch alone decides.
 */
const hasHeadOf = (unit: WorkUnit, { repoId, headBranch }: PrLink) =>
  (repoId ?? unit.repoId) === unit.repoId && unit.branches.has(branchKey(headBranch) ?? '')

/** Which of a task's pull requests are its own work, and of which worktree. */
export function assignPullRequestsToUnits(task: EvidenceTask, context: EvidenceContext): Ownership {
  const links = task.prLinks.filter(({ bindingState }) => bindingState === 'live')
  // Without worktrees there is no branch to compare with, so the live links all count as own work.
  if (task.worktreeEntries.length === 0) return { units: [], all: distinct(links.map(toOwned)), referenceOnlyUrls: [] }

  // This needs the whole task, since `links` has already lost the archived ones.
  const isSetAside = createSetAsideLinkMatcher(task)
  const isCandidate = ({ entry: { providerId, pullRequest }, checkout, branchMatched }: CorrelatedPullRequest) =>
    Boolean(checkout ?? branchMatched) && !isSetAside(pullRequestLinkKeys(providerId, pullRequest.url))
  const workUnits = task.worktreeEntries.flatMap((entry) => unitsOfWorktreeEntry(entry, context))
  const correlated = workUnits.flatMap(correlatedOf)
  // These keys span all units, so that a link already placed by correlation is not also claimed by
  // another unit through its head branch.
  const candidateKeys = new Set(correlated.filter(isCandidate).flatMap(keysOf))
  const attachedKeys = new Set(correlated.filter(({ source }) => source === 'attached-link').flatMap(keysOf))
  const linkCheckouts = new Map(
    context.linkCheckouts.get(task.id)?.map(({ url, checkout }) => [pullRequestKey(url), checkout]),
  )
  // Filled while `listOwned` runs, so the units must be built before the reference-only links are
  // picked.
  const claimed = new Set<PrLink>()

  function listOwned(unit: WorkUnit): OwnedPullRequest[] {
    const listed = correlatedOf(unit)
    const owned = new Map(
      listed
        .filter((found) => isCandidate(found) && hasCheckout(unit, found.checkout))
        .map(({ entry: { pullRequest } }) => [pullRequestKey(pullRequest.url), toOwned(pullRequest)]),
    )
    for (const link of links) {
      const linkKey = pullRequestKey(link.url)
      // A link with a former address is found through `linkUrls` and takes the current address as
      // its key, so one pull request is not listed twice.
      const found = listed.find((one) => keysOf(one).includes(linkKey))
      const key = found ? pullRequestKey(found.entry.pullRequest.url) : linkKey
      const checkout = linkCheckouts.get(linkKey)
      // The strongest knowledge decides alone: a known checkout first, then what correlation gave
      // this unit, and the head branch only where neither speaks.
      const isOwn = checkout
        ? hasCheckout(unit, checkout)
        : found
          ? owned.has(key)
          : !candidateKeys.has(key) && hasHeadOf(unit, link)
      if (!isOwn) continue
      claimed.add(link)
      // A merge is final, so a link that knows of it is never the older of the two.
      if (!owned.has(key) || pullRequestStatus(link) === 'merged') owned.set(key, toOwned(link))
    }
    return [...owned.values()]
  }

  const units = workUnits.map((unit) => ({ ...unit, owned: listOwned(unit) }))
  // An unclaimed link that is neither attached nor has a head branch stays out of the references,
  // so it cannot excuse an unresolved address in the verdict.
  const onlyRefers = (link: PrLink) =>
    attachedKeys.has(pullRequestKey(link.url)) || (link.headBranch && !units.some((unit) => hasHeadOf(unit, link)))
  return {
    units,
    all: distinct(units.flatMap(({ owned }) => owned)),
    referenceOnlyUrls: links.filter((link) => !claimed.has(link) && onlyRefers(link)).map(({ url }) => url),
  }
}
