import type { QueryKey } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { recoveryOf } from '#ui/foundation/events/lost-events.ts'
import { followProviderWarnings } from '#ui/foundation/events/providers/follow-warnings.ts'
import {
  invalidateIssueCaches,
  type IssueCacheOptions,
  type IssueChange,
} from '#ui/foundation/events/providers/issue-caches.ts'
import { resetIssueCommentsOnProviderChange } from '#ui/foundation/events/providers/issue-comments.ts'
import { noIssueLists, noWarningsDisplay } from '#ui/stand-ins.ts'

/** The lists of issues and pull requests. */
export default (({ client, queryClient, invalidateOrDefer, readAgain }) => {
  const refresh = (key: QueryKey) => invalidateOrDefer(key)
  const changeIssue = (change: IssueChange, options?: Omit<IssueCacheOptions, 'steps'>) =>
    invalidateIssueCaches(queryClient, change, noIssueLists.drop, refresh, { ...options, steps: noIssueLists })

  followProviderWarnings(queryClient, noWarningsDisplay)
  resetIssueCommentsOnProviderChange(
    queryClient,
    (providerIds) => client.provider.getIssueCommentsReadKeys(providerIds),
    () => invalidateOrDefer(queryKeys.issueCommentsRoot(), (data) => data === undefined),
  )

  return {
    'issues-changed'({ pagePublished }) {
      // A published page came with an event of its own.
      if (!pagePublished) refresh(queryKeys.allIssues())
      refresh(queryKeys.allIssuesFilteredRoot())
    },
    'all-visible-issues-changed': () => refresh(queryKeys.allVisibleIssues()),
    'all-visible-issues-auth-verdict': () => refresh(queryKeys.allVisibleIssues()),
    'pull-requests-changed': () => refresh(queryKeys.pullRequestsRoot()),
    'github-pull-request-written'() {
      refresh(queryKeys.pullRequestsRoot())
      refresh(queryKeys.prCountsRoot())
      readAgain([...recoveryOf('repo-pull-requests-changed'), ...recoveryOf('provider-correlations-changed')])
    },
    'github-issue-written': (issue) => changeIssue(issue),
    'github-enterprise-issues-changed': ({ domain, issue }) =>
      changeIssue(issue, { scope: { providerId: 'githubEnterprise', domain } }),
    'github-issues-invalidated': ({ deletedNodeId: nodeId }) =>
      changeIssue({ deleted: nodeId !== undefined, nodeId }, { recoverGitHubProviders: true, recoverAllVisible: true }),
  }
}) satisfies EventSlot
