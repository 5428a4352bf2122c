/*
 * Puts the titles of issues and pull requests into one sorted list, with a button that refreshes
 * the provider's data. Both lists come in pages, which are flattened before they are joined.
 */
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import { useProviderRefresh } from '#ui/providers/data/connections/refresh.ts'
import { useIssueList } from '#ui/providers/data/issues/issue-lists.ts'
import { useAllPullRequests } from '#ui/providers/data/lists/pull-request-lists.ts'
import providersSlot from '#ui/providers/providers.events.ts'
import { drawPage } from '../draw-page.tsx'

// The person's issues and pull requests, as lists get them. The address brings the token: `?token=…`.

const client = createHttpTransport({ token: new URLSearchParams(location.search).get('token') ?? '' })

function Page() {
  const issues = useIssueList()
  const pullRequests = useAllPullRequests()
  const { refresh, isRefreshing } = useProviderRefresh()
  // A list without data yet counts as empty, so the titles of one show while the other still
  // loads.
  const titles = [
    ...(issues.data?.pages ?? []).flatMap((page) => page.issues.map(({ issue }) => issue.title)),
    ...(pullRequests.data?.pages ?? []).flatMap((page) =>
      page.pullRequests.map(({ pullRequest }) => pullRequest.title),
    ),
  ]
  // `toSorted` leaves `titles` as it is. The titles are also the keys of the rows, so they need to
  // differ across both lists.
  return (
    <main>
      <button type="button" disabled={isRefreshing} onClick={refresh}>
        Refresh
      </button>
      <ul>
        {titles.toSorted().map((title) => (
          <li key={title}>{title}</li>
        ))}
      </ul>
    </main>
  )
}

drawPage(client, [providersSlot], <Page />)
