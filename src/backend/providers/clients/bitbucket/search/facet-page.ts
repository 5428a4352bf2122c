/*
 * Reads one page of one facet of a pull request search, and keeps the rows that match. The facet
 * decides between the dashboard and a repository's list, and which filters the server is asked to
 * apply. Each row is then tested against the whole search and mapped. Besides the matches, the
 * result tells where the list goes on and how far in time it was read, which a caller needs to
 * merge several facets.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import { mapProviderError } from '#backend/providers/clients/core/map-provider-error.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { serverRepositoryRoute, toRepositoryName } from '../host/routes.ts'
import { toServerPullRequest } from '../model/server-records.ts'
import type { ServerParticipant, ServerPullRequest } from '../model/server-wire.ts'
import { type DataCenter, readListingPage } from './listing.ts'
import { type Facet, type ResolvedSearch, searchKeyOfRepository, searchOrders } from './search-query.ts'

export interface FacetPage {
  /** The matching rows. `offset` is a row's position in the list, unless the page has gaps. */
  matches: { offset: number; record: ProviderPullRequestRecord }[]
  /** Whether the server left out rows that the user may not see. */
  hasGaps: boolean
  /** The update time of the page's last row, matching or not. */
  lastTime: number | undefined
  /**
   * The offset of the next page; null at the end of the list, and also when it stalled.
   */
  next: number | null
  stalled: boolean
}

export async function readDataCenterPullRequestFacetPage(
  server: DataCenter,
  search: ResolvedSearch,
  facet: Facet,
  { start, limit, withoutProperties }: { start: number; limit: number; withoutProperties: boolean },
): Promise<FacetPage> {
  const { route, query } = listingOf(search, facet, withoutProperties)
  const { rows, next, stalled } = await readListingPage<ServerPullRequest>(
    server,
    server.baseUrl + route,
    { ...query, order: searchOrders[search.sort], start, limit },
    'Invalid Bitbucket Data Center pull request page',
  ).catch((err: unknown) => mapProviderError(server.token, err))
  throwIfCancelled(server.signal)

  // The offset counts all rows, not just the matches: the fourth row of a page that starts at 50
  // has offset 53. That makes it a position from which the list can be read again.
  const matches = rows.flatMap((raw, index) => {
    // Caught for each row, so that one malformed pull request costs only itself and not the page.
    try {
      return matchesSearch(raw, search, facet) ? [{ offset: start + index, record: toServerPullRequest(raw) }] : []
    } catch (err) {
      Logger.warn(`Skipped an unmappable Bitbucket Data Center pull request; id=${raw?.id}, ex=${String(err)}`)
      return []
    }
  })
  // With start 0 and 25 rows, a next offset of 25 means no gaps, while 30 means that five
  // positions were passed over and the offsets above are unreliable.
  return {
    matches,
    hasGaps: next !== null && next !== start + rows.length,
    lastTime: rows.at(-1)?.updatedDate,
    next,
    stalled,
  }
}

function listingOf(search: ResolvedSearch, { repo, relationship, role }: Facet, withoutProperties: boolean) {
  // The server is asked for a single state or for all of them. Two states, for example, are read
  // without a state filter and sorted out by `matchesSearch`.
  const state = search.states?.length === 1 ? search.states[0] : undefined
  // For `reviewed-by`, or without a relationship, the role comes from the facet and may be
  // undefined.
  const askedRole = relationship === 'author' ? 'AUTHOR' : relationship === 'review-requested' ? 'REVIEWER' : role
  if (!repo) {
    const statuses = { author: undefined, 'review-requested': 'UNAPPROVED', 'reviewed-by': 'APPROVED,NEEDS_WORK' }
    const query = { state, role: askedRole, participantStatus: relationship && statuses[relationship] }
    return { route: '/dashboard/pull-requests', query }
  }
  return {
    route: `${serverRepositoryRoute(toRepositoryName(repo))}/pull-requests`,
    query: {
      state: state ?? 'ALL',
      filterText: search.text || undefined,
      draft: search.draft,
      'username.1': relationship && search.currentUser?.username,
      'role.1': askedRole,
      'approved.1': relationship === 'review-requested' ? false : undefined,
      withProperties: withoutProperties ? false : undefined,
    },
  }
}

/**
 * Whether a row matches the search. The dashboard knows few filters, and old servers ignore those that they don't know,
 * so every row is tested here.
 */
function matchesSearch(raw: ServerPullRequest, search: ResolvedSearch, facet: Facet): boolean {
  const repository = raw?.toRef?.repository
  // Rows come unchecked from the server. One without these ids is no match, and so never gets to
  // the mapping.
  if (raw?.id === undefined || repository?.id === undefined) return false
  const { repo } = facet
  const text = search.text.toLowerCase()
  // An absent criterion accepts every row, and an empty text is contained in any title. A row
  // without a `draft` field counts as not being a draft.
  return (
    (search.states?.includes(raw.state) ?? true) &&
    (!repo ||
      searchKeyOfRepository(repository.project?.key, repository.slug) ===
        searchKeyOfRepository(repo.namespace, repo.name)) &&
    (search.includeArchived || !repository.archived) &&
    (search.draft === undefined || search.draft === (raw.draft === true)) &&
    [raw.title, raw.description].some((words) => (words ?? '').toLowerCase().includes(text)) &&
    hasRelationship(raw, search, facet)
  )
}

function hasRelationship(
  raw: ServerPullRequest,
  { currentUser }: ResolvedSearch,
  { relationship, role }: Facet,
): boolean {
  // The row's id is turned into text because the current user's id is text. An equal name is
  // enough as well.
  const isMe = ({ user }: ServerParticipant) =>
    String(user?.id) === currentUser?.id || namesEqual(user?.name, currentUser?.username)
  // One person must satisfy both conditions; someone else's approval doesn't count.
  const hasStatus = (people: ServerParticipant[] | undefined, ...statuses: unknown[]) =>
    people?.some((person) => isMe(person) && statuses.includes(person.status)) ?? false

  if (relationship === undefined) return true
  if (relationship === 'author') return isMe(raw.author)
  if (relationship === 'review-requested') return hasStatus(raw.reviewers, 'UNAPPROVED')
  // This is `reviewed-by`. A facet with a role looks only at that role's list, and one without a
  // role at both.
  return (
    (role !== 'PARTICIPANT' && hasStatus(raw.reviewers, 'APPROVED', 'NEEDS_WORK')) ||
    (role !== 'REVIEWER' && hasStatus(raw.participants, 'APPROVED', 'NEEDS_WORK'))
  )
}
