/*
 * Reads issues of several organizations as one list, whose pages join one provider page per
 * organization. `readIssuesAcrossOrgs` repeats `readOrgsPage` until the requested page is reached,
 * and that function runs `readOrg` for the organizations still open. The only state carried
 * between calls is the cursor, a JSON record of organization keys and their own cursors.
 * `ProviderAttribution` joins the outcomes of the rounds, so a provider that answered in part is
 * told apart from one that failed.
 */
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { getSupportedFilters } from './capabilities.ts'
import { listIssuesPage } from './issue-lists.ts'
import { emptyPage, requestedPageOf, type PageAnswer, type PageRequest } from './paging.ts'
import { openGitHostRead, type ReadContext } from './read-context.ts'
import { mergeWarnings } from './read-report.ts'
import type { ReadOrigin } from './read-warnings.ts'
import { listAllOrgRepositories } from './repositories.ts'
import { searchIssuesPage } from './searches.ts'

export interface OrgTarget extends ReadOrigin {
  org: string
}

/**
 * The caller can't choose a page size, because a page is the sum of what the organizations answer:
 * three of them with 50, 50 and 12 rows give a page of 112.
 */
export interface OrgIssuesOptions extends Omit<PageRequest, 'itemsPerPage'> {
  orgs: readonly OrgTarget[]
  forceSync?: boolean
}

interface AttributionFields {
  /** The providers of which at least one organization answered. */
  broadenedProviderIds: IntegrationId[]
  failedProviderIds: IntegrationId[]
  incompleteProviderIds: IntegrationId[]
}

/**
 * `fanOutCount` is the number of organizations asked for, including those already complete under
 * the given cursor.
 */
export type OrgIssuesPage = PageAnswer<Issue> & AttributionFields & { fanOutCount: number }

/** Joins the outcomes of several reads. A provider counts as failed only while nothing of it was read. */
class ProviderAttribution {
  readonly #broadened = new Set<IntegrationId>()
  readonly #failed = new Set<IntegrationId>()
  readonly #incomplete = new Set<IntegrationId>()

  merge({ broadenedProviderIds, failedProviderIds, incompleteProviderIds }: AttributionFields): void {
    for (const id of broadenedProviderIds) this.#broadened.add(id)
    for (const id of failedProviderIds) this.#failed.add(id)
    // A provider in both sets moves from failed to incomplete. If one GitHub organization answers
    // and another fails, the provider ends up broadened and incomplete, but not failed. The sets
    // span the rounds, so a failure on page 2 after a success on page 1 gives the same result.
    for (const id of [...incompleteProviderIds, ...this.#failed.intersection(this.#broadened)]) {
      this.#failed.delete(id)
      this.#incomplete.add(id)
    }
  }

  toResultFields(): AttributionFields {
    return {
      broadenedProviderIds: [...this.#broadened],
      failedProviderIds: [...this.#failed],
      incompleteProviderIds: [...this.#incomplete],
    }
  }
}

/**
 * Must give the same text on later calls, since the cursor is matched by it. An absent connection
 * or domain becomes null in the array, and quoting keeps neighbouring parts from running together.
 */
const keyOf = ({ providerId, connectionId, domain, org }: OrgTarget) =>
  JSON.stringify([providerId, connectionId, domain, org])

/** Reads everybody's open issues in some organizations, with one page of each at a time. */
export async function readIssuesAcrossOrgs(context: ReadContext, options: OrgIssuesOptions): Promise<OrgIssuesPage> {
  const currentPage = requestedPageOf(options)
  const pages = [await readOrgsPage(context, options)]
  // Only a request without a cursor has to walk from the start; page 3 takes up to three rounds.
  // `forceSync` is left out of the later rounds, so sessions are refreshed in the first one only.
  for (
    let last = pages[0];
    options.cursor === undefined && pages.length < currentPage && last?.hasMore;
    last = pages.at(-1)
  ) {
    pages.push(await readOrgsPage(context, { orgs: options.orgs, cursor: last.cursor }))
  }

  // With a cursor, the single round is the requested page. Without one, a list that ends early
  // leaves this undefined: if page 3 is asked for and two rounds exhaust the list, the answer is
  // empty and has no cursor, but still carries the warnings of both rounds.
  const reached = options.cursor !== undefined || pages.length === currentPage ? pages.at(-1) : undefined
  const attribution = new ProviderAttribution()
  for (const page of pages) attribution.merge(page)
  const items = reached?.items ?? []
  return {
    items,
    warnings: mergeWarnings(pages),
    page: { currentPage, itemsPerPage: items.length, truncated: pages.some(({ truncated }) => truncated) },
    hasMore: reached?.hasMore ?? false,
    cursor: reached?.cursor,
    fetchFailed: pages.some(({ fetchFailed }) => fetchFailed),
    ...attribution.toResultFields(),
    fanOutCount: options.orgs.length,
  }
}

/**
 * Reads a page. The cursor names the organizations that aren't complete, each with its own cursor. One whose page
 * failed stays in it unchanged, so that the next read tries that page again.
 */
async function readOrgsPage(context: ReadContext, { orgs, cursor, forceSync }: OrgIssuesOptions) {
  // When the cursor holds no `orgs` record, `open` is undefined and all organizations are read.
  // Otherwise those missing from it are complete and are skipped.
  const open = recordOf(recordOf(parseJson(cursor ?? ''))?.orgs)
  const targets = orgs.filter((target) => !open || keyOf(target) in open)
  const reads = await mapWithConcurrency(targets, providerConcurrency, async (target) => {
    const from = textOf(open?.[keyOf(target)])
    const page = await readOrg(context, { ...target, forceSync, cursor: from })
    // A page that failed in part but brought rows or has more doesn't count, so its own cursor is
    // used and the rows aren't read twice.
    const hasFailed = page.fetchFailed === true && page.items.length === 0 && !page.hasMore
    return { target, page, hasFailed, next: hasFailed ? (from ?? '') : page.cursor }
  })

  const idsOf = (some: typeof reads) => some.map(({ target }) => target.providerId)
  // Only an undefined `next` drops an organization. A failed first page therefore needs a defined
  // value in `next` to be retried, and a cursor can be present although `hasMore` is false.
  const continuations = reads.flatMap(({ target, next }) => (next === undefined ? [] : [[keyOf(target), next]]))
  const pages = reads.map(({ page }) => page)
  return {
    items: pages.flatMap(({ items }) => items),
    warnings: mergeWarnings(pages),
    hasMore: pages.some(({ hasMore }) => hasMore),
    cursor: continuations.length > 0 ? JSON.stringify({ orgs: Object.fromEntries(continuations) }) : undefined,
    fetchFailed: pages.some(({ fetchFailed }) => fetchFailed),
    truncated: pages.some(({ page }) => page.truncated),
    broadenedProviderIds: idsOf(reads.filter(({ hasFailed }) => !hasFailed)),
    failedProviderIds: idsOf(reads.filter(({ page }) => page.fetchFailed || page.page.truncated)),
    incompleteProviderIds: [],
  }
}

/**
 * Reads an organization's issues with the provider's search if it has one, or else through the organization's
 * repositories.
 */
async function readOrg(
  context: ReadContext,
  target: OrgTarget & { cursor?: string; forceSync?: boolean },
): Promise<PageAnswer<Issue>> {
  if (getSupportedFilters(target.providerId).issueSearch.relationships.length > 0)
    return searchIssuesPage(context, target)
  // `required` is true, so a provider that isn't connected is reported as a failure rather than as
  // an organization without issues.
  const { integration, report } = await openGitHostRead(context, target, 'organization issue reads', true)
  const repos = integration ? await listAllOrgRepositories(integration, report, target.org) : []
  if (repos.length === 0) return emptyPage(report, {})

  const inputs = repos.map(({ id, namespace, name, project }) => ({ id, namespace, name, project }))
  // The session was already refreshed by `openGitHostRead` above, hence no second `forceSync`. The
  // cursor in `target` belongs to this issue list, while the repositories are listed again for
  // each page.
  const page = await listIssuesPage(context, { ...target, forceSync: false, repos: inputs, includeAllAssignees: true })
  // The repository listing has its own report, and without this merge a cut-off listing would look
  // like a complete set of issues.
  return {
    ...page,
    warnings: mergeWarnings([report, page]),
    page: { ...page.page, truncated: report.truncated || page.page.truncated },
    fetchFailed: report.fetchFailed || page.fetchFailed,
  }
}
