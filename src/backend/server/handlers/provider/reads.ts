/*
 * Maps the provider requests of a page onto the read service and returns its answers. Most
 * arguments pass through checked with a schema before the read gets them. List reads and lookups
 * of single items also go through served, which reports use of the data; searches, counts and
 * capability questions do not. Two list handlers do more after their read: one may start a recheck
 * in the background, the other compares tokens to tell whether its page has been overtaken.
 */
import { z } from 'zod'
import { classifyProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, flag, id, optional, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import * as schemas from './read-schemas.ts'

const { providerId } = schemas
const ofProvider = z.object({ providerId })

/**
 * Requests for lists, searches and single items of git hosts and trackers. A read fails when the account changes
 * meanwhile.
 */
export function createProviderReadHandlers({
  providerData: { reads, warnings, noteServed },
  providers: { catalogue },
  events,
  logger,
}: Pick<BackendServices, 'providerData' | 'providers' | 'events' | 'logger'>) {
  /** Notes that somebody uses provider data, which is refreshed only then. */
  const served = <Answer>(answer: Answer) => {
    // The read has already been started when this runs, because its promise is the argument. A
    // read that rejects later has therefore still counted as use, and nothing here waits for it.
    noteServed()
    return answer
  }

  // Several methods of reads are handed over bare, such as reads.searchIssues, so they run without
  // reads as their this and must not depend on it.
  return {
    listAllIssues: checked([optional(schemas.issueList)], async (request) => {
      const page = await served(reads.listAllIssues(request))
      const filter = request?.filter
      // Without a filter there is no single provider to recheck, so an auth warning then starts
      // nothing. The recheck is not awaited: the page goes out at once, and the catch keeps a
      // failed recheck from becoming an unhandled rejection.
      if (filter && page.warnings.some((warning) => classifyProviderWarning(warning) === 'auth')) {
        reads
          .recheckIssues(filter.providerId)
          .catch((err: unknown) => logger.child('provider').warn('issue list recheck failed', { err }))
      }
      return page
    }),
    listAllVisibleIssues: checked([optional(schemas.paging)], async (request) => {
      const page = await served(reads.listAllVisibleIssues(request))
      // Has to be read after the await, so that a drop announced while the list was loading
      // counts. With a readToken of 4 and a dropToken of 5 the page is marked superseded and the
      // event is emitted; with 5 and 5 it goes out unmarked.
      const dropToken = reads.allVisible.announced()
      // Warnings of a page that is no longer the current read are not reported, as they could
      // replace newer ones.
      if (page.readToken === reads.allVisible.current()) warnings.emitObserved('all-visible-issues', page.warnings)
      if (page.readToken >= dropToken) return page
      events.emit('all-visible-issues-changed', { dropToken })
      return { ...page, superseded: true as const }
    }),
    refreshAllVisibleScope: () => reads.refreshAllVisibleScope(),
    listAllPullRequests: checked([optional(schemas.pullRequestList)], (request) =>
      served(reads.listAllPullRequests(request)),
    ),
    retryFailedPullRequests: () => reads.retryFailedPullRequests(),
    // Whatever is not valid among these options gets its default.
    listRepoPullRequests: (params) => served(reads.listRepoPullRequests(params)),
    listRepoIssues: (params) => served(reads.listRepoIssues(params)),
    refreshRepoList: checked([z.enum(['issues', 'pullRequests'])], reads.refreshRepoList),

    searchIssues: checked([schemas.search(schemas.issueCriteria)], reads.searchIssues),
    cancelIssueSearch: checked([optionalText], reads.cancelSearch),
    countIssues: checked([schemas.count(schemas.issueCriteria)], reads.countIssues),
    issueSearchCapabilities: checked([ofProvider], (opts) => reads.issueSearchCapabilities(opts.providerId) ?? null),
    searchPullRequests: checked([schemas.search(schemas.pullRequestCriteria)], reads.searchPullRequests),
    cancelPullRequestSearch: checked([optionalText], reads.cancelSearch),
    countPullRequests: checked([schemas.count(schemas.pullRequestCriteria)], reads.countPullRequests),
    pullRequestSearchCapabilities: checked(
      [ofProvider],
      (opts) => reads.pullRequestSearchCapabilities(opts.providerId) ?? null,
    ),

    getIssue: checked([schemas.issueLookup], async (lookup) => (await served(reads.getIssue(lookup))) ?? null),
    getPullRequest: checked(
      [schemas.pullRequestLookup],
      async (lookup) => (await served(reads.getPullRequest(lookup))) ?? null,
    ),
    resolveProviderItem: checked(
      [ofProvider.extend({ ref: id })],
      async (query) => (await reads.resolveProviderItem(query)) ?? null,
    ),

    listOrgs: checked([optional(z.object({ providerId: optional(providerId), forceRefresh: flag }))], reads.listOrgs),
    listProviderProjects: checked([ofProvider.extend({ org: optionalText })], reads.listProviderProjects),
    listProviderRepos: checked(
      [ofProvider.extend({ org: optionalText, project: optionalText })],
      reads.listProviderRepos,
    ),
    listLinearProjects: checked([optionalText], reads.listLinearProjects),
    refreshProviderProjects: checked([providerId], reads.refreshProviderProjects),
    refreshProviderRepos: checked([providerId], reads.refreshProviderRepos),

    refresh: checked([optional(z.object({ connectReturn: optional(z.enum(['link', 'focus'])) }))], async (opts) => {
      // A window that only got the focus back may be in the middle of the sign-in, so its reconnects stay armed.
      if (opts?.connectReturn) await catalogue.resolveReturn(opts.connectReturn === 'link')
      // Runs after the returned sign-in has been resolved; if that rejects, no refresh is started.
      return reads.refresh()
    }),
    getTodoReadHealth: () => reads.getTodoReadHealth(),
    listObservedProviderWarnings: () => warnings.list(),
  } satisfies HandlerSet<'provider'>
}
