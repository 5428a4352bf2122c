/*
 * Reads Trello boards and cards and turns them into the resources, projects and issues that the
 * shared tracker code works with. Requests take the API client, token and app key from
 * `#connection`. Cards from a single lookup, a board or the whole account all pass through
 * `#toIssues`, which adds their board and their state. That needs the boards of the session and
 * the lists of each board, which come from `#listsOf` and its cache. A board that turns out to be
 * gone clears the discovery caches and reads as empty.
 */
import type { Issue } from '#common/providers/models/issue.ts'
import type { ReadProjection } from '#common/providers/models/item-parts.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import {
  toTrelloState,
  type TrelloCardRecord,
  type TrelloListsById,
} from '#backend/providers/clients/trackers/trello/card-mapper.ts'
import type { ProviderSession } from '#backend/providers/integrations/frame/session.ts'
import { DiscoveryCache } from '../discovery-cache.ts'
import { IssuesIntegration } from '../issues-integration.ts'
import {
  isComplete,
  type ProjectIssueOptions,
  type ProjectRequest,
  type TrackerProject,
  type TrackerResource,
} from '../tracker-types.ts'

/** How long a board's lists are cached. Cards name their list only by its id, and people often rename and add lists. */
const listsTtlMs = 60_000

/**
 * The integration for Trello. A board is both a resource and its only project, a card is an issue, and the card's list
 * is its state.
 */
export class TrelloIntegration extends IssuesIntegration {
  /**
   * Holds the lists by discovery key and board, apart from the caches of the base class. Clearing
   * discovery therefore has to clear both.
   */
  readonly #lists = new DiscoveryCache<TrelloListsById>(listsTtlMs)

  override clearDiscoveryCaches(): void {
    super.clearDiscoveryCaches()
    this.#lists.clear()
  }

  protected async getProviderUncachedResourcesForUser(
    session: ProviderSession,
  ): Promise<TrackerResource[] | undefined> {
    const { api, token, appKey } = await this.#connection(session)
    // An undefined answer stays undefined, which means that the boards could not be found out; an
    // empty array means there are none. A board's id also serves as its key.
    return (await api.read(token, 'getTrelloBoardsFn', { appKey }))?.map((board) => ({ ...board, key: board.id }))
  }

  /**
   * Needs no request: the board found as a resource is returned as its own single project.
   */
  protected async readProjects(_session: ProviderSession, board: TrackerResource) {
    return { values: [{ ...board, resourceId: board.id, resourceName: board.name, resourceUrl: board.url }] }
  }

  protected async readAccount(session: ProviderSession) {
    const { api, token, appKey } = await this.#connection(session)
    return api.read(token, 'getTrelloCurrentUserFn', { appKey })
  }

  protected async getProviderCurrentAccount(session: ProviderSession) {
    return this.toAccount(await this.readAccount(session))
  }

  /** The references for links, of which there are none: cards have no keys that a text could name. */
  protected toAutolinks() {
    return []
  }

  /** Reads a card by its id, the short link in its address, or its number on the board. */
  protected async getProviderIssueByResourceId(session: ProviderSession, boardId: string, identifier: string) {
    const { api, token, appKey } = await this.#connection(session)
    // One to seven digits are a card's number, which is unique only within a board, so the board
    // goes along: '42' is looked up with `boardId`. Short links have eight characters, so
    // '12345678' is still treated as a link.
    const card = await api.getTrelloCard(token, appKey, identifier, /^\d{1,7}$/.test(identifier) ? { boardId } : {})
    return card && (await this.#toIssues(session, [card], 'batch'))[0]
  }

  protected async getProviderIssuesForProjectWithTruncation(
    session: ProviderSession,
    board: TrackerProject,
    { user, userId }: ProjectIssueOptions,
  ) {
    const { api, token, appKey } = await this.#connection(session)
    try {
      const trelloBoardListsById = await this.#listsOf(session, board.id)
      const { values, metadata } = await api.getTrelloIssuesForBoard(token, appKey, board.id, { trelloBoardListsById })
      // Without a user all cards stay. Otherwise a card stays if any assignee matches by id or by
      // username, so either is enough.
      const cards = values.filter(
        ({ assignees }) =>
          user === undefined || assignees.some(({ id, username }) => id === userId || username === user),
      )
      return { values: await this.#toIssues(session, cards, 'project'), metadata, truncated: !isComplete(metadata) }
    } catch (error) {
      // Only a missing board becomes an empty result. Other errors must go on to the caller, or an
      // outage would look like a board without cards. The caches are cleared because they may
      // still list the board.
      if (!ProviderNotFoundError.is(error)) throw error
      this.clearDiscoveryCaches()
      return { values: [], truncated: false }
    }
  }

  /**
   * Groups requests for one search. A person's cards on all boards are read at once, which would otherwise cost two
   * requests for each board.
   */
  protected override getProjectIssuesSearches(requests: readonly ProjectRequest[]): ProjectRequest[][] {
    // Requests without a user are left out, because the read for the whole account contains just
    // the person's cards. A single personal request forms no group, as there is nothing to
    // combine.
    const personal = requests.filter(({ options }) => options.user !== undefined)
    return personal.length > 1 ? [personal] : []
  }

  protected async searchProviderProjectIssues(session: ProviderSession, requests: readonly ProjectRequest[]) {
    const { values, truncated } = await this.#readOwnCards(session, 'project')
    const byBoard = Map.groupBy(values, ({ project }) => project?.id)
    // A truncated read gives undefined instead of lists, since a board whose cards were cut off
    // would otherwise look empty. Complete results follow the order of `requests`, with an empty
    // array for a board that has no cards.
    return truncated ? undefined : requests.map(({ project }) => byBoard.get(project.id) ?? [])
  }

  /**
   * The resources are not needed, as one request covers the cards of the account on all boards.
   */
  protected searchProviderMyIssuesWithTruncation(session: ProviderSession, _resources: unknown, signal?: AbortSignal) {
    return this.#readOwnCards(session, 'account', signal)
  }

  async #readOwnCards(session: ProviderSession, projection: ReadProjection, signal?: AbortSignal) {
    const { api, token, appKey } = await this.#connection(session)
    // Uses `run`, which hands over the metadata next to the data; without it a partial answer
    // could not be marked as truncated.
    const { data = [], metadata } = (await api.run(token, 'getTrelloIssuesForCurrentUserFn', { appKey, signal })) ?? {}
    return { values: await this.#toIssues(session, data, projection), metadata, truncated: !isComplete(metadata) }
  }

  async #toIssues(session: ProviderSession, cards: TrelloCardRecord[], projection: ReadProjection): Promise<Issue[]> {
    const boards = (await this.getProviderResourcesForUser(session)) ?? []
    // Each board counts once, so fifty cards on two boards ask for two sets of lists, not fifty.
    const boardIds = [...new Set(cards.map(({ boardId }) => boardId))]
    // The lists of all boards go into one map by list id. `Object.assign` skips undefined sources,
    // so a board without known lists adds nothing and doesn't fail the rest.
    const lists: TrelloListsById = Object.assign(
      {},
      ...(await mapWithConcurrency(boardIds, providerConcurrency, (id) => this.#listsOf(session, id))),
    )
    const records = cards.map((card) => {
      // A card on a board that isn't among the session's boards is kept, but without a project.
      const board = boards.find(({ id }) => id === card.boardId)
      const project = board && {
        id: board.id,
        key: board.id,
        name: board.name,
        resourceId: board.id,
        namespace: board.name,
      }
      return { ...card, state: toTrelloState(card, lists), project }
    })
    return this.toIssues(records, projection)
  }

  async #listsOf(session: ProviderSession, boardId: string): Promise<TrelloListsById | undefined> {
    // Captured before the first `await`, so that a change of the discovery lifetime during the
    // request is noticed and the cache can tell a late result from a current one.
    const isCurrent = this.captureDiscoveryLifetime(session)
    const { api, token, appKey } = await this.#connection(session)
    const read = () => api.read(token, 'getTrelloBoardListsFn', { appKey, boardId })
    return this.#lists.read(`${this.discoveryKey(session)}:${boardId}`, read, { isCurrent })
  }

  async #connection(session: ProviderSession) {
    return { ...(await this.connection(session)), appKey: session.appKey ?? '' }
  }
}
