/** Reads one issue or pull request from its host. */
import { isPositiveInteger } from '#common/json/checks.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import { parseItemAt } from '#common/providers/addresses/link-keys.ts'
import { isProjectScopedProvider, isTrackerProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ListAnswer } from '#common/providers/read-answers.ts'
import type { IssueLookup, PullRequestLookup } from '#common/providers/read-requests.ts'
import type { IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import type { ProviderIssue, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { ItemCoordinate } from '#backend/providers/integrations/git-host/hook-types.ts'
import { validatePullRequestBatchTargets } from '#backend/providers/integrations/reads/batch-targets.ts'
import type { ReadAnswer } from '#backend/providers/integrations/reads/read-report.ts'
import { toIssueRows } from '../records/issue-rows.ts'
import { toPullRequestRows } from '../records/pull-request-rows.ts'
import { lookupFailureSummary, toProviderWarnings, type LookupFailureSummary } from '../records/warnings.ts'
import { createBatchJoiner } from './batch-joiner.ts'
import { findViewer, type BackendCore } from './core.ts'
import { coverageOfTarget, scopeOf, targetKey, targetsServing, type ConnectionTarget } from './read-targets.ts'
import { staleList } from './row-pages.ts'

/**
 * The result of a lookup. `item` is null when the host says that it doesn't exist, and absent when nobody could be
 * asked or nobody answered.
 */
export type LookupAnswer<Item> = ListAnswer & LookupFailureSummary & { item?: Item | null }

/**
 * Each request built here has a single target, so a constant key is enough. In a shared batch the
 * joiner puts the caller's number before it: two callers send '0:item' and '1:item' and each gets
 * its own back.
 */
const key = 'item'
/**
 * Each caller brings one target, so the hundredth that joins a batch sends it at once, without
 * waiting for the scheduled flush.
 */
const maxTargetsPerRequest = 100

/** The pull request that an address names; undefined when it names none of that provider. */
function pullRequestCoordinate(
  { providerId, url, org, repo, project }: PullRequestLookup,
  baseUrl?: string,
): ItemCoordinate | undefined {
  const item = parseItemAt(url, providerId, baseUrl)
  // What the address says goes before the fields of the lookup. The number comes from the address
  // alone: without an identifier it is NaN, which the check below turns down.
  const [owner, name, number] = [item?.owner ?? org, item?.repo ?? repo, Number(item?.identifier)]
  return item?.kind === 'pr' && owner && name && isPositiveInteger(number)
    ? { owner, repo: name, project: item.project ?? project, number }
    : undefined
}

function issueCoordinate(lookup: IssueLookup, baseUrl: string | undefined): ItemCoordinate | undefined {
  const { providerId, identifier, repo = '', project, host = '' } = lookup
  // The host may itself be the address of an issue. Its owner is used only when it names the same
  // identifier; otherwise the organization of the lookup counts.
  const item = parseItemAt(host, providerId, baseUrl)
  const org = item?.kind === 'issue' && item.identifier === identifier ? item.owner : lookup.org
  // Number alone would read '1e3' as 1000. Anything but digits becomes 0, which is no positive
  // integer and so gives no coordinate.
  const number = /^\d+$/.test(identifier) ? Number(identifier) : 0
  if (!org || !isPositiveInteger(number)) return undefined
  if (!isProjectScopedProvider(providerId)) return repo ? { owner: org, repo, number } : undefined
  // A project is required here. For Azure the repository is blanked even when the lookup names
  // one, since a work item belongs to the project.
  return project ? { owner: org, repo: providerId === 'azure' ? '' : repo, project, number } : undefined
}

export function createItemLookups(core: BackendCore) {
  // One joiner serves all lookups of this instance. A joiner made for each call would have no
  // other caller to share a request with.
  const pullRequestReads = createBatchJoiner<
    ItemCoordinate & { key: string },
    { key: string; pullRequest?: PullRequest },
    IntegrationWarning
  >({ schedule: setImmediate, cap: maxTargetsPerRequest })

  /** Reads a pull request. Several that are asked for at the same time share one request. */
  function readPullRequest(manager: IntegrationService, target: ConnectionTarget, coordinate: ItemCoordinate) {
    const own = [{ key, ...coordinate }]
    async function send(targets: typeof own) {
      // In a shared batch, the send of the caller that opened it answers for everybody. The
      // request may therefore depend only on what callers with the same target key have in common,
      // and its options are the same for each.
      const request = { ...scopeOf(target), targets, mergeQueue: true, checkRuns: true }
      const { supported, items, warnings } = await manager.getPullRequestsBatch(request)
      return { supported, lookups: items, warnings }
    }
    // A target that is refused takes its whole batch with it.
    const isRefused = validatePullRequestBatchTargets(target.integrationId, own)
    return isRefused ? send(own) : pullRequestReads.join(targetKey(target), own, send)
  }

  // Finds the one connection that serves the address, passes the gate and turns what `read`
  // answers into a lookup answer. `read` returns undefined when there is nothing to ask, which
  // leaves `item` absent.
  function lookUp<Item>(
    feature: string,
    { providerId, address }: { providerId: ProviderId; address: string | undefined },
    read: (manager: IntegrationService, target: ConnectionTarget) => Promise<ReadAnswer<Item> | undefined>,
  ): Promise<LookupAnswer<Item>> {
    return core.guarded<LookupAnswer<Item>>(
      { reads: (id) => id === providerId, stale: staleList },
      async ({ manager, targets }) => {
        const [target, ...others] = targetsServing(targets, address)
        // The same number or key is another item on another installation.
        if (!target || others.length > 0) return { warnings: [] }
        const failed = coverageOfTarget(target, 'failed')
        const readOwn = async (): Promise<LookupAnswer<Item>> => {
          const answer = await read(manager, target)
          if (!answer) return { warnings: [] }
          const [item = null] = answer.items
          // An item counts even when part of the read failed. No item without a failure becomes
          // null, meaning that it doesn't exist. No item after a failure goes on to the next line,
          // where `item` stays absent and the warnings say why.
          if (item || !answer.fetchFailed) return { item, warnings: [] }
          return { warnings: toProviderWarnings(answer.warnings), ...lookupFailureSummary(answer.warnings), ...failed }
        }
        return core.gated(feature, target, readOwn, (warning) => ({ warnings: [warning], ...failed }))
      },
    )
  }

  /**
   * Reads an issue by its key. The key is valid on one site or workspace only, so each that the lookup allows is asked
   * in turn.
   */
  async function readTrackerIssue(
    manager: IntegrationService,
    target: ConnectionTarget,
    { providerId, identifier, host }: IssueLookup,
  ) {
    const resources = await manager.listOrgs(scopeOf(target))
    // Only Jira sites are narrowed by host, and only when the lookup names one. For other trackers
    // each resource stays a candidate.
    const allowed = resources.items.filter(
      ({ url }) => providerId !== 'jira' || !host || normalizeDomain(url) === normalizeDomain(host),
    )
    // Without a candidate nobody can be asked, so the answer must not say that the issue doesn't
    // exist. A failed listing is passed on as a failure, and otherwise undefined leaves the item
    // absent.
    if (allowed.length === 0) return resources.fetchFailed ? { ...resources, items: [] } : undefined
    let failure
    for (const { id: resourceId, url: resourceUrl } of allowed) {
      const answer = await manager.getIssuesBatch({
        ...scopeOf(target),
        targets: [{ key, resourceId, resourceUrl, identifier }],
      })
      // The first resource that has the issue ends the search, even if an earlier one failed.
      if (answer.items[0]?.issue) return answer
      if (answer.fetchFailed) failure = answer
    }
    // One failure outweighs the resources that found nothing. If site A fails and site B has no
    // such issue, it may still be on A, so the lookup fails instead of answering null.
    return failure ?? { items: [], warnings: [] }
  }

  return {
    lookUpPullRequest: (lookup: PullRequestLookup) =>
      lookUp<ProviderPullRequestRow>(
        'pull request lookup',
        { ...lookup, address: lookup.url },
        async (manager, target) => {
          const coordinate = pullRequestCoordinate(lookup, target.baseUrl)
          // An address that names no pull request of this provider ends here, before a request is
          // made.
          if (!coordinate) return undefined
          const { lookups, warnings } = await readPullRequest(manager, target, coordinate)
          const { rows, dropped } = toPullRequestRows(
            lookups.flatMap(({ pullRequest }) => pullRequest ?? []),
            target.providerId,
          )
          // No lookup at all counts as a failure, as does a pull request that couldn't be made
          // into a row. A lookup that came back without a pull request is no failure, so `lookUp`
          // answers null for it.
          return { warnings, items: rows, fetchFailed: lookups.length === 0 || dropped > 0 }
        },
      ),

    lookUpIssue: (lookup: IssueLookup) =>
      lookUp<ProviderIssue>('issue lookup', { ...lookup, address: lookup.host }, async (manager, target) => {
        const coordinate = issueCoordinate(lookup, target.baseUrl)
        // Trackers are asked by key and need no coordinate. For a git host, a missing coordinate
        // makes the answer undefined, and no request is sent.
        const answer = isTrackerProvider(lookup.providerId)
          ? await readTrackerIssue(manager, target, lookup)
          : coordinate && (await manager.getIssuesBatch({ ...scopeOf(target), targets: [{ key, ...coordinate }] }))
        if (!answer) return undefined
        const models = answer.items.flatMap(({ issue }) => issue ?? [])
        // The viewer is needed only to build rows, so an empty answer doesn't cost an account
        // request.
        const viewer = models.length > 0 ? await findViewer(manager, target) : undefined
        const { rows, dropped } = await toIssueRows(models, target.providerId, { viewer })
        // Case doesn't count: 'abc-1' answered as 'ABC-1' is the same issue, while 'ABC-1'
        // answered as 'XYZ-7' gets redirectedFrom 'ABC-1'. Trello identifiers are not compared.
        const hasMoved = ({ identifier }: ProviderIssue) =>
          lookup.providerId !== 'trello' && identifier.toLowerCase() !== lookup.identifier.toLowerCase()
        const items = rows.map(({ issue }) =>
          hasMoved(issue) ? { ...issue, redirectedFrom: lookup.identifier } : issue,
        )
        // The failure flag is missing from some of the answers, hence the check with `in`. A
        // dropped row counts as a failure, because an issue that exists would otherwise be
        // answered as null.
        return {
          warnings: answer.warnings,
          items,
          fetchFailed: ('fetchFailed' in answer && answer.fetchFailed) || dropped > 0,
        }
      }),
  }
}
