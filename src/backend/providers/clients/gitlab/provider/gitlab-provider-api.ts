/*
 * Joins the separate groups of GitLab reads and writes into one provider object and maps it onto
 * the function names that the facade calls. The groups are plain functions taking a connection
 * first; binding supplies that connection from the configuration, so callers pass only input and
 * options. Most facade functions are the bound methods themselves, and the few wrappers adjust the
 * input first.
 */
import { bindMethods, type BoundMethods } from '#backend/providers/clients/core/bind-methods.ts'
import type { ProviderApiConfig, ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import type { BindingsById, ProviderBindings } from '#backend/providers/clients/facade/descriptor.ts'
import { accountReads } from './account-reads.ts'
import { connect, fetchAllPagedGitLabREST } from './connection.ts'
import { issueReads } from './issue-reads.ts'
import { itemWrites } from './item-writes.ts'
import { mergeRequestReads } from './merge-request-reads.ts'
import { repositoryReads } from './repository-reads.ts'
import { reviewWrites } from './review-writes.ts'

/**
 * A method name has to be unique across the groups, since a later spread silently replaces an
 * earlier one.
 */
const methods = {
  ...accountReads,
  ...repositoryReads,
  ...mergeRequestReads,
  ...issueReads,
  ...itemWrites,
  ...reviewWrites,
  fetchAllPagedGitLabREST,
}

/** GitLab and its self-managed installations for the facade. Every method takes an input record and the request options. */
export type GitLabProviderApi = BoundMethods<typeof methods>

export const createGitLabProviderApi = (config: ProviderApiConfig): GitLabProviderApi =>
  bindMethods(methods, (options?: ProviderRequestOptions) => connect(config, options))

/**
 * Both provider ids below share one bindings object, so they differ in nothing but the name they
 * are looked up by.
 */
export function bindGitLab(config: ProviderApiConfig): BindingsById {
  const provider = createGitLabProviderApi(config)
  const bindings: ProviderBindings = {
    provider,
    getCurrentUserFn: provider.getCurrentUser,
    getGroupsForCurrentUserFn: provider.getGroupsForCurrentUser,
    getRepoFn: provider.getRepo,
    getReposForCurrentUserFn: provider.getReposForCurrentUser,
    getReposForOrgFn: provider.getReposForOrg,
    getPullRequestForRepoFn: provider.getPullRequestForRepo,
    // The flag comes after the spread so that the input cannot switch it off. Without it a missing
    // project would read as an empty list.
    getPullRequestsForRepoFn: (input, options) =>
      provider.getPullRequestsForRepoBase({ ...input, throwOnMissingProject: true }, options),
    getPullRequestsForReposFn: provider.getPullRequestsForRepos,
    getGitLabPullRequestsForUserAssociationFn: provider.getPullRequestsForUser,
    // The write compares with "SQUASH" exactly, hence the upper case: "squash" squashes, and an
    // absent method stays undefined and does not.
    mergePullRequestFn: ({ pullRequest, mergeMethod }, options) =>
      provider.mergePullRequest({ pullRequest, mergeStrategy: mergeMethod?.toUpperCase() }, options),
    getIssueFn: provider.getIssue,
    getIssuesForRepoFn: (input, options) =>
      provider.getIssuesForRepoBase({ ...input, throwOnMissingProject: true }, options),
    getIssuesForReposFn: provider.getIssuesForRepos,
    getIssuesForCurrentUserFn: provider.getIssuesForCurrentUser,
  }
  return { gitlab: bindings, 'cloud-gitlab-self-hosted': bindings }
}
