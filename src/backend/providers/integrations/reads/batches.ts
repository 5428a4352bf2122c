/**
 * Reads many named items at once. A target without an item in the answer has failed, and there is a warning with its
 * key.
 */
import { isTrackerIntegration } from '#common/providers/integration-ids.ts'
import { issueEtag, issueEtagFieldsOf, pullRequestEtag, pullRequestEtagFieldsOf } from '../frame/etag-fields.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { CheckLogAnswer, PullRequestActivityPage } from '#common/providers/pull-request-activity.ts'
import type { SettledItem, SettledResult } from '#common/providers/reads/settled-result.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { namesEqual, type BranchPullRequests } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import type {
  ActivityItem,
  BranchCoordinate,
  CheckLogItem,
  IssueEtagOptions,
  ItemCoordinate,
  PullRequestBatchOptions,
  PullRequestEtagOptions,
  RepositoryCoordinate,
} from '../git-host/hook-types.ts'
import type { TrackerIssueTarget } from '../trackers/tracker-types.ts'
import {
  validateCheckLogTargets,
  validateIssueBatchTargets,
  validatePullRequestActivityTargets,
  validatePullRequestBatchTargets,
  validatePullRequestBranchTargets,
  validateTrackerIssueBatchTargets,
} from './batch-targets.ts'
import { openGitHostRead, openTrackerRead, type OpenedRead, type ReadContext, type ReadTarget } from './read-context.ts'
import type { ReadAnswer, ReadReport } from './read-report.ts'
import { callerActionWarning, unsupportedReadWarning } from './read-warnings.ts'
import { assertUniqueKeys, takeBatch, type Keyed } from './settled-batches.ts'
import { findViewer } from './viewers.ts'

/**
 * The caller chooses each `key`. Items are found again by key and not by position, because failed
 * targets are left out of the answer.
 */
export type BatchOptions<Target> = ReadTarget & { targets: readonly (Keyed & Target)[]; signal?: AbortSignal }

/** The answer of a batch. `supported` is false when the provider has no such read. */
export type BatchReadAnswer<Item> = ReadAnswer<Keyed & Item> & { supported: boolean }

/**
 * A target whose earlier answer had an etag. It is read completely only when a cheap read finds that it has changed.
 */
interface Versioned {
  /**
   * Compared as a whole string with the etag computed from the cheap read. A target without one
   * skips that read and is read completely.
   */
  etag?: string
}

/** The answer for such a target. Without `unchanged` and without a value, the item does not exist. */
type VersionedItem<Value> = Versioned & { unchanged?: true } & Partial<Value>

/**
 * `readChanged` pairs these items with its targets by index, so a hook has to answer in the order
 * of the targets it was given, with a rejected or empty item in the place of one that it couldn't
 * read.
 */
type BatchResult<Value> = Promise<SettledResult<SettledItem<Value>[] | undefined>>

/**
 * Applies to each branch, when the caller gives no `limit`.
 */
const defaultBranchLimit = 6

/**
 * The frame that the batch reads share. Callers validate their targets first and pass the outcome
 * as `problem`; `read` runs only with an opened integration, no problem and at least one target.
 * Keys must be unique because `readChanged` looks up completely read items by key: two targets
 * with one key would both get the later item.
 */
async function runBatch<Integration, Item>(
  opening: Promise<OpenedRead<Integration>>,
  targets: readonly Keyed[],
  problem: string | undefined,
  read: (integration: Integration, report: ReadReport) => Promise<(Keyed & Item)[]>,
): Promise<BatchReadAnswer<Item>> {
  const { integration, report } = await opening
  assertUniqueKeys('Batch target', targets)
  // One bad target refuses the whole batch. Without an integration the problem isn't reported, and
  // the report holds only what the opening put there.
  if (integration && problem) report.fail(callerActionWarning(report.origin, problem))
  const items = integration && !problem && targets.length > 0 ? await read(integration, report) : []
  // Worked out after the read, because `take` can still add an unsupported warning when the
  // provider turns out to lack the hook.
  return { ...report.answer(items), supported: !report.warnings.some(({ kind }) => kind === 'unsupported') }
}

/**
 * Waits for the hook and lets `takeBatch` pair the result with the targets. The warning is passed
 * as a function, so it is built only if it is needed. A returned pair can have an undefined
 * `value`, which callers turn into their own form of a missing item.
 */
const take = async <Target extends Keyed, Value>(
  report: ReadReport,
  reads: string,
  targets: readonly Target[],
  result: BatchResult<Value>,
) => takeBatch(report, targets, await result, () => unsupportedReadWarning(report.origin, reads))

/**
 * Reads the targets that have changed. When the cheap read fails, that doesn't count as a failure, and its targets are
 * read completely.
 */
async function readChanged<Target extends Keyed & Versioned, Fields, Item>(
  targets: readonly Target[],
  cheap: { read(targets: Target[]): BatchResult<Fields>; etagOf(fields: Fields): string },
  readFully: (targets: Target[]) => Promise<(Keyed & Item)[]>,
): Promise<(Keyed & (Item | (Versioned & { unchanged: true })))[]> {
  // Targets without an etag have nothing to compare, so they go straight to the complete read.
  const known = targets.filter(({ etag }) => etag !== undefined)
  // The error of a failed cheap read is dropped here and doesn't reach the report. `checks` is
  // then undefined, nothing counts as unchanged, and the complete read covers every target.
  const checks = known.length > 0 ? (await cheap.read(known))?.value : undefined
  const unchanged = new Set(
    known.filter(({ etag }, index) => {
      // The index counts within `known`, not `targets`. With a first target that has no etag and a
      // second that has one, the check of the second is `checks[0]`.
      const check = checks?.[index]
      // A check without a value means that the cheap read found no item. That counts as changed,
      // so the complete read decides whether the item is missing.
      return check?.status === 'fulfilled' && check.value !== undefined && cheap.etagOf(check.value) === etag
    }),
  )
  // The set holds the target objects themselves, so this compares identity and needs no key.
  const changed = targets.filter((target) => !unchanged.has(target))
  const items = new Map((changed.length > 0 ? await readFully(changed) : []).map((item) => [item.key, item]))
  // Puts both kinds of answer back into the order of the targets. With targets a, b and c, where b
  // is unchanged and c failed, the result is a's item, then b's with its old etag, and nothing for
  // c.
  return targets.flatMap((target): (Keyed & (Item | (Versioned & { unchanged: true })))[] => {
    const item = unchanged.has(target)
      ? { key: target.key, etag: target.etag, unchanged: true as const }
      : items.get(target.key)
    return item ? [item] : []
  })
}

/** Reads issues. A git host's targets are coordinates, while a tracker's name a resource and an identifier. */
export function getIssuesBatch(
  context: ReadContext,
  options: (BatchOptions<ItemCoordinate & Versioned> | BatchOptions<TrackerIssueTarget & Versioned>) & IssueEtagOptions,
): Promise<BatchReadAnswer<VersionedItem<{ issue: Issue }>>> {
  const { providerId, connectionId, signal, etagIncludes = [] } = options
  const reads = 'issue batch reads'
  // Joins the cheap and the complete read for both kinds of provider. The etag of a complete issue
  // is built from the same fields and the same `etagIncludes` as that of the cheap read; if the
  // two differed, an unchanged issue would be read completely each time. An issue that doesn't
  // exist keeps only its key.
  const readIssues = <Target extends Keyed & Versioned>(
    report: ReadReport,
    targets: readonly Target[],
    readFields: (some: Target[]) => BatchResult<Parameters<typeof issueEtag>[0]>,
    readFully: (some: Target[]) => BatchResult<Issue>,
  ) =>
    readChanged(targets, { read: readFields, etagOf: (fields) => issueEtag(fields, etagIncludes) }, async (changed) =>
      (await take(report, reads, changed, readFully(changed))).map(({ target: { key }, value: issue }) => ({
        key,
        ...(issue && { issue, etag: issueEtag(issueEtagFieldsOf(issue), etagIncludes) }),
      })),
    )

  // The provider id decides which of the two target shapes the caller has passed. The compiler
  // can't derive that from the id, hence the casts in both branches.
  if (isTrackerIntegration(providerId)) {
    const { targets } = options as BatchOptions<TrackerIssueTarget & Versioned>
    return runBatch(
      openTrackerRead(context, options, reads),
      targets,
      validateTrackerIssueBatchTargets(providerId, targets),
      (tracker, report) =>
        readIssues(
          report,
          targets,
          (some) => tracker.getIssuesEtagFieldsByResourceIdBatchResult(some, { etagIncludes }, connectionId),
          (some) => tracker.getIssuesByResourceIdBatchResult(some, connectionId),
        ),
    )
  }
  const { targets } = options as BatchOptions<ItemCoordinate & Versioned>
  return runBatch(
    openGitHostRead(context, options, reads, true),
    targets,
    validateIssueBatchTargets(providerId, targets),
    (host, report) =>
      readIssues(
        report,
        targets,
        (some) => host.getIssuesEtagFieldsResult(some, { etagIncludes }, signal, connectionId),
        (some) => host.getIssuesBatchResult(some, signal, connectionId),
      ),
  )
}

/**
 * Works like the issue batch, for git hosts only. `mergeQueue` and `checkRuns` go to both reads,
 * so that the etags compared come from the same choice of fields; `checkRunsRequired` concerns
 * only the complete read.
 */
export function getPullRequestsBatch(
  context: ReadContext,
  options: BatchOptions<ItemCoordinate & Versioned> &
    PullRequestEtagOptions &
    Pick<PullRequestBatchOptions, 'checkRunsRequired'>,
): Promise<BatchReadAnswer<VersionedItem<{ pullRequest: PullRequest }>>> {
  const {
    providerId,
    connectionId,
    targets,
    signal,
    etagIncludes = [],
    mergeQueue,
    checkRuns,
    checkRunsRequired,
  } = options
  const reads = 'pull request batch reads'
  return runBatch(
    openGitHostRead(context, options, reads, true),
    targets,
    validatePullRequestBatchTargets(providerId, targets),
    (host, report) =>
      readChanged(
        targets,
        {
          read: (some) =>
            host.getPullRequestsEtagFieldsResult(some, { etagIncludes, mergeQueue, checkRuns }, signal, connectionId),
          etagOf: (fields) => pullRequestEtag(fields, etagIncludes),
        },
        async (changed) => {
          // The viewer is looked up in here so that a batch in which nothing has changed doesn't
          // pay for it.
          const batch = {
            currentAccount: await findViewer(host, connectionId),
            mergeQueue,
            checkRuns,
            checkRunsRequired,
          }
          const found = await take(
            report,
            reads,
            changed,
            host.getPullRequestsBatchResult(changed, batch, signal, connectionId),
          )
          // A pull request that doesn't exist gets neither `pullRequest` nor `etag`, so the caller
          // has no etag to send next time and it is read completely again.
          return found.map(({ target: { key }, value: pullRequest }) => ({
            key,
            ...(pullRequest && {
              pullRequest,
              etag: pullRequestEtag(pullRequestEtagFieldsOf(pullRequest), etagIncludes),
            }),
          }))
        },
      ),
  )
}

/** Reads the pull requests of each branch, the last updated first. */
export function getPullRequestsForBranches(
  context: ReadContext,
  options: BatchOptions<BranchCoordinate> & { limit?: number },
): Promise<BatchReadAnswer<BranchPullRequests<PullRequest>>> {
  const { providerId, connectionId, signal } = options
  const reads = 'reads of the pull requests of branches'
  const problem = validatePullRequestBranchTargets(providerId, options.targets)
  return runBatch(openGitHostRead(context, options, reads, true), options.targets, problem, async (host, report) => {
    // A head owner that equals the owner of the repository means a branch of the repository
    // itself, so it is dropped and the host sees no fork. Validation has already run on the
    // targets as given, and the keys stay the same.
    const targets = options.targets.map((target) =>
      namesEqual(target.headOwner, target.owner) ? { ...target, headOwner: undefined } : target,
    )
    // `Infinity` means that no upper bound is set here on the limit a caller asks for.
    const batch = {
      limit: clampPageSize(options.limit, defaultBranchLimit, Infinity),
      currentAccount: await findViewer(host, connectionId),
    }
    const found = await take(
      report,
      reads,
      targets,
      host.getPullRequestsForBranchesResult(targets, batch, signal, connectionId),
    )
    // The defaults stand before the spread, so a found value replaces them, and a branch without
    // one yields an empty list that isn't truncated.
    return found.map(({ target: { key }, value }) => ({ key, pullRequests: [], truncated: false, ...value }))
  })
}

/** Reads the pull request of each commit. An item's key is the commit. */
export function getPullRequestsForCommits(
  context: ReadContext,
  options: ReadTarget & {
    repository: RepositoryCoordinate
    shas: readonly string[]
    mergeQueue?: boolean
    signal?: AbortSignal
  },
): Promise<BatchReadAnswer<{ pullRequest?: PullRequest }>> {
  const { repository, mergeQueue, signal, connectionId } = options
  // The commits become the keys, which must be unique. Given a, b, a this keeps a, b, in the order
  // of first appearance, and `targets` follows the same order as the `shas` sent.
  const shas = [...new Set(options.shas)]
  const targets = shas.map((key) => ({ key }))
  const reads = 'reads of the pull requests of commits'
  return runBatch(openGitHostRead(context, options, reads, true), targets, undefined, async (host, report) => {
    const found = await take(
      report,
      reads,
      targets,
      host.getPullRequestsForCommitsResult(repository, shas, { mergeQueue }, signal, connectionId),
    )
    // A commit without a pull request still has an item, with only its key. A commit whose read
    // failed has none.
    return found.map(({ target: { key }, value }) => ({ key, ...(value && { pullRequest: value }) }))
  })
}

export function getPullRequestCheckLogs(
  context: ReadContext,
  options: BatchOptions<CheckLogItem> & { tailLines?: number },
): Promise<BatchReadAnswer<CheckLogAnswer | { unavailable: 'not-found' }>> {
  const { targets, tailLines, signal, connectionId } = options
  const reads = 'check logs'
  return runBatch(
    openGitHostRead(context, options, reads, true),
    targets,
    validateCheckLogTargets(targets),
    async (host, report) => {
      const found = await take(
        report,
        reads,
        targets,
        host.getPullRequestCheckLogsResult(targets, { tailLines }, signal, connectionId),
      )
      // A read that succeeded without a log becomes `not-found`, which keeps it apart from a
      // failed one, whose key is only in a warning.
      return found.map(({ target: { key }, value }) => ({ key, ...(value ?? { unavailable: 'not-found' as const }) }))
    },
  )
}

export function getPullRequestActivity(
  context: ReadContext,
  options: BatchOptions<ActivityItem> & { limit?: number },
): Promise<BatchReadAnswer<Omit<PullRequestActivityPage, 'cursor'> & { cursor?: string; notFound?: true }>> {
  const { targets, limit, signal, connectionId } = options
  const reads = 'pull request activity'
  return runBatch(
    openGitHostRead(context, options, reads, true),
    targets,
    validatePullRequestActivityTargets(targets),
    async (host, report) => {
      const found = await take(
        report,
        reads,
        targets,
        host.getPullRequestActivityResult(targets, { limit }, signal, connectionId),
      )
      // For a missing pull request the target's own cursor is handed back, so the caller doesn't
      // lose its position. `notFound` tells this apart from a page without new activity.
      return found.map(({ target: { key, cursor }, value }) => ({
        key,
        ...(value ?? { items: [], cursor, hasMore: false, notFound: true as const }),
      }))
    },
  )
}
