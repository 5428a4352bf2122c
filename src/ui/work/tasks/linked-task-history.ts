import { queryOptions, useQueries, type UseQueryResult } from '@tanstack/react-query'
import { issueIdentity } from '#common/providers/addresses/link-keys.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'

/** The tasks that are or were linked to an issue or pull request, by its address. */
export type LinkedTaskHistory = Readonly<Record<string, readonly TaskSummary[]>>
type HistoryKind = 'issue' | 'pr'

const addressesPerRequest = 200

export interface IssueRedirects {
  rows: { providerId: string; url: string; redirectedFrom: string }[]
  /** The ids under which the issue was read, by the address of its row. */
  members: ReadonlyMap<string, readonly string[]>
  /** A text that is different whenever the rows are, for query keys. */
  key: string
}

/** The issues that have moved: their host answered from another address than the requested one. */
export function issueRedirects(issues: readonly ProviderIssueRow[]): IssueRedirects {
  const rows = issues
    .flatMap(({ providerId, issue: { url, redirectedFrom } }) =>
      redirectedFrom ? [{ providerId, url, redirectedFrom }] : [],
    )
    .toSorted(
      (one, other) => one.url.localeCompare(other.url) || one.redirectedFrom.localeCompare(other.redirectedFrom),
    )
  const identityOf = (url: string, providerId: string) => issueIdentity(url, providerId) ?? undefined
  const idsOf =
    rows.length === 0
      ? new Map<string | undefined, ProviderIssueRow[]>()
      : Map.groupBy(issues, ({ providerId, issue }) => identityOf(issue.url, providerId))
  const members = rows.flatMap(({ url, providerId }) => {
    const identity = identityOf(url, providerId)
    return identity ? [[url, (idsOf.get(identity) ?? []).map(({ issue }) => issue.id)] as const] : []
  })
  return { rows, members: new Map(members), key: rows.length > 0 ? JSON.stringify(rows) : '' }
}

/** What the hosts have told about issues: it decides which tasks count as linked to them. */
interface HistoryEvidence {
  claims: { url: string; syncedWith: unknown }[]
  redirects: IssueRedirects['rows']
  /** A text that is different whenever the evidence is, for query keys; empty without any evidence. */
  key: string
}

function evidenceOf(kind: HistoryKind, issues: readonly ProviderIssueRow[]): HistoryEvidence {
  if (kind !== 'issue') return { claims: [], redirects: [], key: '' }
  const { rows, key } = issueRedirects(issues)
  const claims = issues
    .flatMap(({ issue: { url, syncedWith } }) => (syncedWith ? [{ url, syncedWith }] : []))
    .toSorted((one, other) => one.url.localeCompare(other.url))
  return { claims, redirects: rows, key: (claims.length > 0 ? JSON.stringify(claims) : '') + key }
}

const distinctSorted = (urls: readonly string[]) => [...new Set(urls.filter(Boolean))].toSorted()

async function linkedTaskHistoryRequest(
  app: BackendClient['app'],
  kind: HistoryKind,
  batch: readonly string[],
  { claims, redirects }: HistoryEvidence,
): Promise<LinkedTaskHistory> {
  if (batch.length === 0) return {}
  const urls = distinctSorted([...batch, ...claims.map(({ url }) => url)])
  const told = claims.length > 0 ? claims : undefined
  const answer = await (redirects.length > 0
    ? app.getLinkedTaskHistory(kind, urls, told, redirects)
    : app.getLinkedTaskHistory(kind, urls, told))
  const asked = new Set(batch)
  return Object.fromEntries(Object.entries(answer).filter(([url]) => asked.has(url)))
}

/** The tasks that are or were linked to each of these issues or pull requests, by address. */
export function useLinkedTaskHistories(
  kind: HistoryKind,
  addresses: readonly string[],
  issues: readonly ProviderIssueRow[],
): LinkedTaskHistory {
  const { app } = useBackendClient()
  const asked = distinctSorted(addresses)
  const evidence = evidenceOf(kind, issues)
  const batches = Array.from({ length: Math.ceil(asked.length / addressesPerRequest) }, (_, index) =>
    asked.slice(index * addressesPerRequest, (index + 1) * addressesPerRequest),
  )
  return useQueries({
    queries: batches.map((batch) =>
      queryOptions({
        queryKey: queryKeys.linkedTaskHistory(kind, batch, evidence.key),
        queryFn: ({ signal }) => linkedTaskHistoryRequest(withAbortSignal(app, { signal }), kind, batch, evidence),
      }),
    ),
    combine: joinHistories,
  })
}

const joinHistories = (results: UseQueryResult<LinkedTaskHistory>[]): LinkedTaskHistory =>
  Object.assign({}, ...results.map(({ data }) => data))

interface HistoryPanel {
  kind: HistoryKind
  panelId: string
  urls: readonly string[]
  issues: readonly ProviderIssueRow[]
}

/**
 * The linked tasks for everything that one panel shows. The answer also holds the request, as `asked`, so that a panel
 * whose items have changed doesn't use the cached answer to an earlier request.
 */
export function panelLinkedTaskHistoryQuery(client: BackendClient, { kind, panelId, urls, issues }: HistoryPanel) {
  const addresses = distinctSorted(urls)
  const evidence = evidenceOf(kind, issues)
  const asked = `\n${JSON.stringify([addresses, evidence.key])}`
  const queryKey = queryKeys.panelLinkedTaskHistory(kind, panelId)
  const options = queryOptions({
    queryKey,
    async queryFn({ signal, client: queryClient }): Promise<LinkedTaskHistory> {
      try {
        const app = withAbortSignal(client.app, { signal })
        return { ...(await linkedTaskHistoryRequest(app, kind, addresses, evidence)), [asked]: [] }
      } catch (err) {
        const known = queryClient.getQueryData<LinkedTaskHistory>(queryKey)
        if (signal.aborted || (known && asked in known)) throw err
        return { [asked]: [] }
      }
    },
  })
  return { asked, options }
}
