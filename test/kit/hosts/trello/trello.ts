/*
 * Plays Trello's REST API over boards and cards kept in memory. `handle` checks the key and token,
 * refuses requests that the vendor's client doesn't know, and hands the rest to the route table.
 * The routes filter the shared `trello` object, and `answer` holds each result to the vendor's
 * schemas before it goes out. Tests fill that object with `addCard`, which makes boards as needed.
 */
import * as vendor from 'trello.js'
import { BoardSchema, CardSchema, MemberSchema, TrelloListSchema } from 'trello.js/models'
import type { ZodObject } from 'zod'
import { createPublishedCheck, requestsOfClient } from '../published.ts'
import { routes, type HostAnswer, type StandIn } from '../stand-in.ts'

interface Member {
  id: string
  username: string
  fullName: string
}

export interface TrelloCardState {
  id: string
  idShort: number
  shortLink: string
  idBoard: string
  idList: string
  name: string
  url: string
  closed: boolean
  dateLastActivity: string | undefined
  /**
   * `GET /members/me/cards` looks for `me` by identity, so a test must put `trello.me` itself
   * here; an equal copy isn't found.
   */
  members: Member[]
}

export interface TrelloStandIn extends StandIn {
  /** What a person types: `key:token`. */
  token: string
  readonly me: Member
  readonly boards: { id: string; name: string; url: string }[]
  readonly cards: TrelloCardState[]
  /** Adds a card to the list "Doing", with `me` on it unless said otherwise. Its board is made when it is new. */
  addCard(boardName: string, fields?: Partial<TrelloCardState>): TrelloCardState
}

/** Made 1,600,000,000 seconds after the epoch. */
const objectId = (number: number) => `5f5e1000${number.toString(16).padStart(16, '0')}`
/**
 * All boards share this one list, with the same id.
 */
const doingList = { id: objectId(0xd0), name: 'Doing' }

/** The guide names them for every list of cards. */
const parametersOfCards = ['fields', 'members', 'limit', 'before', 'sort']
/**
 * These parameters pass on every known path, not only on those of cards.
 */
const refuseUnpublished = createPublishedCheck(() => requestsOfClient(vendor), parametersOfCards)

/** Holds the fields that are answered to Trello's published description. */
function answer(schema: ZodObject, json: object | undefined): HostAnswer {
  // Routes pass undefined for an unknown board or card. The refusal is plain text and not JSON, so
  // a client must look at the status before it parses.
  if (!json) return { status: 404, body: 'The requested resource was not found.' }
  // One object and a list take the same path through `flat`. `partial` lets a row leave fields
  // out, but those it has must fit, or this throws.
  for (const row of [json].flat()) schema.partial().parse(row)
  return { json }
}

export function createTrello(): TrelloStandIn {
  const cardsOf = (boardId: string) => trello.cards.filter(({ idBoard }) => idBoard === boardId)
  const hasBoard = (boardId: string) => trello.boards.some(({ id }) => id === boardId)
  // The order matters, as the first fitting route answers: `/cards/open` has to precede
  // `/cards/:number`, which would otherwise take `open` for a number.
  const rest = routes(
    {
      'GET /members/me': () => answer(MemberSchema, trello.me),
      'GET /members/me/boards': () => answer(BoardSchema, trello.boards),
      'GET /members/me/cards': () =>
        answer(
          CardSchema,
          trello.cards.filter(({ closed, members }) => !closed && members.includes(trello.me)),
        ),
      'GET /boards/:id/lists': ({ params }) => answer(TrelloListSchema, hasBoard(params.id) ? [doingList] : undefined),
      'GET /boards/:id/cards/open': ({ params, query: { before = 'g', limit } }) => {
        // Ids are compared as text, which works because they are lower-case hex of equal length.
        // The default `g` sorts after every hex digit, so without `before` all open cards pass.
        const cards = cardsOf(params.id).filter(({ closed, id }) => !closed && id < before)
        // Cards are stored oldest first, so reversing gives the newest. Of five cards with a limit
        // of 2, the first page holds 5 and 4; asking again with `before` set to the id of 4 gives
        // 3 and 2. Without a limit the page is empty.
        return answer(CardSchema, hasBoard(params.id) ? cards.reverse().slice(0, Number(limit)) : undefined)
      },
      'GET /boards/:id/cards/:number': ({ params }) =>
        answer(
          CardSchema,
          cardsOf(params.id).find(({ idShort }) => idShort === Number(params.number)),
        ),
      'GET /cards/:id': ({ params }) =>
        answer(
          CardSchema,
          trello.cards.find(({ id, shortLink }) => [id, shortLink].includes(params.id)),
        ),
    },
    '/1',
  )

  const trello: TrelloStandIn = {
    hostNames: ['api.trello.com'],
    token: 'app-key:trello-token',
    me: { id: objectId(0xada), username: 'ada', fullName: 'Ada Lovelace' },
    boards: [],
    cards: [],
    addCard(boardName, fields) {
      // Boards are told apart by name alone, so a second card with the same board name lands on
      // the same board.
      const board = trello.boards.find(({ name }) => name === boardName) ?? {
        id: objectId(0xb000 + trello.boards.length),
        name: boardName,
        url: `https://trello.com/b/${boardName}`,
      }
      if (!hasBoard(board.id)) trello.boards.push(board)
      // Counts across all boards: if the first card is on one board and the next on another, the
      // second gets 2, not 1.
      const idShort = trello.cards.length + 1
      const shortLink = `Card${String(idShort).padStart(4, '0')}`
      // `fields` wins over the defaults but nothing is derived from it: another `idShort` leaves
      // the id, the link and the name as they were.
      const card = {
        id: objectId(0xc0000 + idShort),
        idShort,
        shortLink,
        idBoard: board.id,
        idList: doingList.id,
        name: `Card ${idShort}`,
        url: `https://trello.com/c/${shortLink}/${idShort}-card`,
        closed: false,
        dateLastActivity: new Date(Date.UTC(2024, 0, 1, 0, idShort)).toISOString(),
        members: [trello.me],
        ...fields,
      }
      trello.cards.push(card)
      return card
    },
    handle(request) {
      // Split at each request, so a test that changes `token` makes the old one fail from then on.
      const [key, token] = trello.token.split(':')
      const isKnown = request.headers.authorization === `OAuth oauth_consumer_key="${key}", oauth_token="${token}"`
      if (!isKnown) return { status: 401, body: 'invalid token' }
      // The client's paths lack the version, so `/1` is cut off for this check only; the routes
      // below match with it.
      return refuseUnpublished(request, request.url.pathname.replace(/^\/1/, '')) ?? rest(request)
    },
  }
  return trello
}
