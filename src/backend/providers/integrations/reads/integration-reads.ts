/*
 * Gathers the read functions of the neighbouring modules in one abstract class, so that callers
 * don't pass a context themselves. `#bind` wraps a read so that the subclass's `readContext` goes
 * in front of the caller's arguments, and the read's own answer comes back unchanged.
 * `getSupportedFilters` stands apart, as it answers synchronously and needs no context.
 */
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import * as batches from './batches.ts'
import { getSupportedFilters } from './capabilities.ts'
import * as discovery from './discovery.ts'
import { listIssuesPage } from './issue-lists.ts'
import { getJiraAutolinks } from './jira-autolinks.ts'
import { readIssuesAcrossOrgs } from './org-issues.ts'
import { listPullRequestsPage } from './pull-request-lists.ts'
import type { ReadContext } from './read-context.ts'
import { listRepos } from './repositories.ts'
import { resolveRepository } from './resolve-repository.ts'
import * as searches from './searches.ts'
import { sweepClosedPullRequests, sweepPullRequests } from './sweep.ts'
import { listIssueTrackerIssuesPage } from './tracker-issues.ts'

/**
 * The reads of the integration service, through which the data services read all providers. Problems with a provider
 * are answered as warnings beside the rows that could be read. Only an invalid call or a cancellation throws.
 */
export abstract class IntegrationReads {
  /**
   * Field initializers run before a subclass has set its own fields. That works because `#bind`
   * only stores the function here and doesn't touch `readContext` until the field is called.
   */
  readonly listOrgs = this.#bind(discovery.listOrgs)
  readonly listProjects = this.#bind(discovery.listProjects)
  readonly listLinearProjects = this.#bind(discovery.listLinearProjects)
  readonly listRepos = this.#bind(listRepos)
  readonly getCurrentAccount = this.#bind(discovery.getCurrentAccount)
  readonly resolveRepository = this.#bind(resolveRepository)
  readonly getJiraAutolinks = this.#bind(getJiraAutolinks)

  readonly listIssuesPage = this.#bind(listIssuesPage)
  readonly listIssueTrackerIssuesPage = this.#bind(listIssueTrackerIssuesPage)
  readonly readIssuesAcrossOrgs = this.#bind(readIssuesAcrossOrgs)
  readonly searchIssuesPage = this.#bind(searches.searchIssuesPage)
  readonly countIssues = this.#bind(searches.countIssues)
  readonly getIssuesBatch = this.#bind(batches.getIssuesBatch)

  readonly listPullRequestsPage = this.#bind(listPullRequestsPage)
  readonly sweepPullRequests = this.#bind(sweepPullRequests)
  readonly sweepClosedPullRequests = this.#bind(sweepClosedPullRequests)
  readonly searchPullRequestsPage = this.#bind(searches.searchPullRequestsPage)
  readonly countPullRequests = this.#bind(searches.countPullRequests)
  readonly getPullRequestsBatch = this.#bind(batches.getPullRequestsBatch)
  readonly getPullRequestsForBranches = this.#bind(batches.getPullRequestsForBranches)
  readonly getPullRequestsForCommits = this.#bind(batches.getPullRequestsForCommits)
  readonly getPullRequestCheckLogs = this.#bind(batches.getPullRequestCheckLogs)
  readonly getPullRequestActivity = this.#bind(batches.getPullRequestActivity)

  /**
   * Evaluated anew at each call of a bound read, so a subclass may build it from fields that are
   * set after this class's constructor.
   */
  protected abstract get readContext(): ReadContext

  getSupportedFilters(integrationId: IntegrationId) {
    return getSupportedFilters(integrationId)
  }

  #bind<Args extends unknown[], Answer>(read: (context: ReadContext, ...args: Args) => Promise<Answer>) {
    // The arrow function keeps `this`, so a field can be handed on as a plain callback. Being
    // async, it also turns an exception of the getter into a rejected promise.
    return async (...args: Args): Promise<Answer> => read(this.readContext, ...args)
  }
}
