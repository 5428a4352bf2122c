/*
 * Reads the account, boards, lists and cards of a Trello user. The methods build a route, send it
 * through #get with the app key and the token, and map the answer to the shared records. Card
 * lists go through #readCards, which follows the pages up to a fixed budget and marks the answer
 * as partial if it had to stop early. Cards get a state only if the caller passes the lists of
 * their board, which getBoardLists supplies in the needed form.
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import type { CollectionScope } from '#common/providers/reads/read-metadata.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { providerAuthHeaders } from '#backend/providers/clients/core/authorization.ts'
import { readAllProviderPages } from '#backend/providers/clients/core/collection-reads.ts'
import {
  resolveRequestOptions,
  type ProviderApiConfig,
  type ProviderRequestOptions,
} from '#backend/providers/clients/core/request.ts'
import {
  toTrelloAccount,
  toTrelloCardRecord,
  type TrelloCard,
  type TrelloCardRecord,
  type TrelloListsById,
  type TrelloMember,
} from './card-mapper.ts'

interface AppInput {
  appKey: string
}

interface CardListInput extends AppInput {
  trelloBoardListsById?: TrelloListsById
}

export interface TrelloCardOptions {
  trelloBoardListsById?: TrelloListsById
  /** The board on which the card is looked for by its number. Without it, the card is named by its id. */
  boardId?: string
}

const api = 'https://api.trello.com/1'
/**
 * Together with the budget of 10 pages, this bounds one listing at 10,000 cards.
 */
const cardPageSize = 1000
const cardPageBudget = 10
/**
 * The fields that toTrelloCardRecord reads, apart from id, which Trello sends in any case, and the
 * members, which are asked for by a parameter of their own.
 */
const cardFields = 'idShort,idList,idBoard,name,url,closed,dateLastActivity,badges,labels'

export class TrelloProviderApi {
  readonly #config: ProviderApiConfig

  constructor(config: ProviderApiConfig) {
    this.#config = config
  }

  async getCurrentUser(app: AppInput, options: ProviderRequestOptions) {
    const route = withQuery('members/me', { fields: 'username,fullName,email,avatarUrl' })
    return { data: toTrelloAccount(await this.#get<TrelloMember>(app, route, options)) }
  }

  async getBoards(app: AppInput, options: ProviderRequestOptions) {
    const route = withQuery('members/me/boards', { filter: 'open', fields: 'name,url' })
    const boards = await this.#get<{ id: string; name: string; url: string }[]>(app, route, options)
    return { data: boards.map(({ id, name, url }) => ({ id, name, url })) }
  }

  async getBoardLists(
    input: AppInput & { boardId: string },
    options: ProviderRequestOptions,
  ): Promise<ProviderPage<TrelloListsById>> {
    // Archived lists are asked for as well, because a card may still lie in one and would
    // otherwise have no state.
    const route = withQuery(path`boards/${input.boardId}/lists`, { filter: 'all', fields: 'name' })
    const lists = await this.#get<{ id: string; name: string }[]>(input, route, options)
    return { data: Object.fromEntries(lists.map(({ id, name }) => [id, { name }])) }
  }

  getIssuesForBoard(input: CardListInput & { boardId: string }, options: ProviderRequestOptions) {
    // Names the board in the omission that #readCards reports when it can't read everything.
    const scope = { providerId: 'trello', resourceId: input.boardId }
    return this.#readCards(path`boards/${input.boardId}/cards/open`, scope, input, options)
  }

  getIssuesForCurrentUser(input: CardListInput, options: ProviderRequestOptions) {
    // This route already has a query string, to which #readCards adds its parameters through
    // withQuery.
    return this.#readCards('members/me/cards?filter=visible', { providerId: 'trello' }, input, options)
  }

  async getCard(input: AppInput & TrelloCardOptions & { cardId: string }, options: ProviderRequestOptions) {
    const { boardId, cardId } = input
    // Below a board, cardId is the card's number there; on its own it has to be the card's id,
    // because numbers repeat between boards.
    const route = boardId === undefined ? path`cards/${cardId}` : path`boards/${boardId}/cards/${cardId}`
    const card = await this.#get<TrelloCard>(input, withQuery(route, { members: true }), options)
    return { data: toTrelloCardRecord(card, input.trelloBoardListsById) }
  }

  /** Reads open cards, the newest first. */
  async #readCards(
    route: string,
    scope: CollectionScope,
    input: CardListInput,
    options: ProviderRequestOptions,
  ): Promise<ProviderPage<TrelloCardRecord[]>> {
    // Lives outside the callback, so that it counts down over all pages of this one listing.
    let pagesLeft = cardPageBudget
    const { data, stalled } = await readAllProviderPages<TrelloCard, string>(async (before) => {
      // Going backwards by id keeps the paging stable: each request asks for cards older than the
      // last one received, so cards made in the meantime don't shift the pages.
      const query = { fields: cardFields, members: true, limit: cardPageSize, sort: '-id', before }
      const cards = await this.#get<TrelloCard[]>(input, withQuery(route, query), options)
      // After the tenth page the counter is 0 and the cursor null, whatever the page held. An
      // empty page has no last card, and so no cursor either.
      const endCursor = --pagesLeft > 0 ? (cards.at(-1)?.id ?? null) : null
      // A full page may have a successor. With exactly 1000 cards, the second request comes back
      // empty and ends the listing. A full tenth page reports more cards but no cursor, which
      // leaves the reader stuck on purpose.
      return { data: cards, pageInfo: { hasNextPage: cards.length >= cardPageSize, endCursor } }
    })
    const cards = data.map((card) => toTrelloCardRecord(card, input.trelloBoardListsById))
    // The cards read so far are still returned; the metadata tells the caller that the list may
    // lack older ones.
    if (!stalled) return { data: cards }
    return { data: cards, metadata: { completeness: 'partial', omissions: [{ scope, kind: 'pagination-incomplete' }] } }
  }

  async #get<Body>({ appKey }: AppInput, route: string, options: ProviderRequestOptions): Promise<Body> {
    const { token, signal } = resolveRequestOptions(this.#config, options)
    const headers = providerAuthHeaders('trello', { token, appKey })
    return (await this.#config.request<Body>({ url: `${api}/${route}`, headers, signal })).body
  }
}
