/*
 * Maps back end events about providers, issues and pull requests to changes of the page's caches.
 * Some events carry the new data and write it directly; others only mark queries as outdated,
 * through the bridge's own refresh so that it can defer them. Setup runs once when the slot starts
 * and registers the followers that live beside the handlers. The handlers share one piece of
 * state, the connections that the last providers event told of.
 */
import type { QueryKey } from '@tanstack/react-query'
import { onCredentialChange } from '#ui/foundation/cache/credential.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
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
import { connectionFingerprint, type ConnectedProvider } from '#ui/foundation/providers/connections.ts'
import { dropAllVisibleBefore } from './data/issues/all-visible-issues.ts'
import { dropDeletedIssues, noteDeletedIssue, withoutDeletedIssue } from './data/issues/deleted-issues.ts'
import { issueInboxPageCache } from './data/issues/issue-inbox-page-cache.ts'
import { resetPaging } from './data/lists/paged-list.ts'
import { providersQuery } from '#ui/work/hosts/providers-query.ts'
import { clearPersistedLists, persistedIssues, removePersistedRows } from './data/stored/persisted-lists.ts'
import { todoReadHealthQuery } from './data/todo-read-health.ts'
import { applyProviderVisibility } from './data/visibility/visibility-query.ts'
import { readFaultsDisplay } from './data/warnings/read-faults.ts'
import { reconcileObservedWarnings } from './data/warnings/reconcile-warnings.ts'

/**
 * One line for each connected provider, made of its id and the fingerprint of its connections.
 * Unconnected ones are left out, so a change among those is not seen as a change. The text is
 * compared as a whole, so the order of the providers counts too.
 */
const connectionsOf = (providers: readonly ConnectedProvider[]) =>
  providers
    .flatMap((provider) => (provider.connected ? `${provider.id} ${connectionFingerprint(provider)}` : []))
    .join('\n')

/** The lists of issues and pull requests. */
export default (({ client, queryClient, invalidateOrDefer, readAgain }) => {
  const refresh = (key: QueryKey) => invalidateOrDefer(key)
  // All issue events go through here, so that stored rows, deletion notes and paging are treated
  // alike. The steps are left out of the options type because they are filled in here. Events of
  // GitHub Enterprise pass a scope, whose domain also limits which cached issues a deletion takes
  // out.
  const changeIssue = (change: IssueChange, options: Omit<IssueCacheOptions, 'steps'> = {}) =>
    invalidateIssueCaches(queryClient, change, refresh, {
      ...options,
      steps: {
        // A domain of null is turned into undefined before the stored rows are asked to remove it.
        removeStoredRows: (providerId, domain) => persistedIssues.removeProvider(providerId, domain ?? undefined),
        noteDeletion: (deleted, domain) => noteDeletedIssue(queryClient, deleted, domain),
        withoutIssue: (_key, data, deleted) => withoutDeletedIssue(data, deleted, options.scope?.domain),
        resetPaging: (key) => resetPaging(queryClient, key),
      },
    })

  /** The connections of the last event. */
  let followed: string | undefined

  // Lists stored on the device were read with the old credential, so they are cleared when it
  // changes.
  onCredentialChange(queryClient, clearPersistedLists)
  followProviderWarnings(queryClient, readFaultsDisplay(queryClient))
  // The condition on the data singles out comment queries that hold nothing yet.
  resetIssueCommentsOnProviderChange(
    queryClient,
    (providerIds) => client.provider.getIssueCommentsReadKeys(providerIds),
    () => invalidateOrDefer(queryKeys.issueCommentsRoot(), (data) => data === undefined),
  )

  return {
    'providers-changed'({ providers }) {
      // Rows of a provider that is no longer connected are removed from storage, or they could
      // show up again on a later start.
      for (const { id, connected } of providers) if (!connected) removePersistedRows(id)
      // Issue pages are published anew by themselves; nobody tells of pull requests that a new connection would find.
      const listed = queryClient.getQueryData(providersQuery(client).queryKey)
      // The page may have read the list since the last event, and would miss there what this one tells of.
      const before = followed ?? (listed && connectionsOf(listed))
      // Overwritten only after the earlier value was taken above. Swapping the two would compare
      // the event with itself and never refresh.
      followed = connectionsOf(providers)
      // An empty list still counts as known, so the first connection made after it causes a
      // refresh. Only when neither an event nor a cached list came before is there nothing to
      // compare with.
      if (before !== undefined && before !== followed) refresh(queryKeys.pullRequestsRoot())
      // Done for each event, also when the connections are unchanged.
      readAgain(recoveryOf('providers-changed'))
    },
    'provider-visibility-changed'({ allVisibleDropToken, ...snapshot }) {
      // The drop token is split off above, so that only the visibility snapshot is written to the
      // cache.
      applyProviderVisibility(queryClient, snapshot)
      dropAllVisibleBefore(queryClient, allVisibleDropToken)
    },
    'todo-read-health-changed'(health) {
      const { queryKey } = todoReadHealthQuery(client)
      // Taken before the write below, which would otherwise leave nothing to compare.
      const before = queryClient.getQueryData(queryKey)
      // A read still under way could finish later and overwrite the event's health with an older
      // answer.
      void cancelRead(queryClient, queryKey)
      queryClient.setQueryData(queryKey, health)
      // The pages in use were published by connections, or by a run of the back end, that count no more.
      const isSame = before?.instanceId === health.instanceId && before.generation === health.generation
      // Both the instance and the generation must match. The first health to arrive has no
      // predecessor and refreshes nothing.
      if (before && !isSame) refresh(queryKeys.allIssues())
    },
    'assigned-issues-page-changed'(page) {
      // Issues known to be deleted are taken out before the page is stored, so that a page
      // published earlier can't bring them back.
      issueInboxPageCache(queryClient).event(dropDeletedIssues(queryClient, page))
      const { publication, warnings } = page
      // Warnings are reconciled only from the first page of a publication, and only for the
      // providers which that publication covers. Later pages leave them alone.
      if (publication?.request.page === 1) reconcileObservedWarnings(queryClient, warnings, publication.providerIds)
    },
    'issues-changed'({ pagePublished }) {
      // A published page came with an event of its own.
      if (!pagePublished) refresh(queryKeys.allIssues())
      // The filtered lists are refreshed in either case, since the published page does not cover
      // them.
      refresh(queryKeys.allIssuesFilteredRoot())
    },
    'all-visible-issues-changed': ({ dropToken }) => dropAllVisibleBefore(queryClient, dropToken),
    'all-visible-issues-auth-verdict': () => refresh(queryKeys.allVisibleIssues()),
    'pull-requests-changed': () => refresh(queryKeys.pullRequestsRoot()),
    'github-pull-request-written'() {
      // A write can change lists, counts and the links between tasks and pull requests, so this
      // also reads again what two other events would recover.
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
