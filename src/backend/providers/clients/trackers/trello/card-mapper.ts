/*
 * Turns the cards and members that Trello sends into the issue and account records shared by all
 * providers. A card knows its list by id only, so the caller passes the lists of the board along,
 * and the state is looked up there. Whatever Trello doesn't send becomes null or an empty list, so
 * that readers of a record meet no undefined fields.
 */
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderIssueRecord,
  ProviderIssueState,
} from '#common/providers/provider-records.ts'
import { requireDate } from '../dates.ts'

export interface TrelloMember {
  id: string
  username?: string
  fullName?: string
  email?: string | null
  /** The address of a folder with the picture in several sizes. */
  avatarUrl?: string | null
}

export interface TrelloCard {
  id: string
  idShort: number
  idList: string
  idBoard: string
  name: string
  url: string
  closed?: boolean
  dateLastActivity?: string
  badges?: { comments?: number; votes?: number }
  members?: TrelloMember[]
  labels?: { id: string; name: string; color: string | null }[]
}

/**
 * The value may be undefined, which makes every lookup handle a list that wasn't loaded.
 */
export type TrelloListsById = Readonly<Record<string, { name: string } | undefined>>

export interface TrelloCardRecord extends ProviderIssueRecord {
  boardId: string
  listId: string
  isArchived: boolean
}

export function toTrelloCardRecord(card: TrelloCard, lists: TrelloListsById = {}): TrelloCardRecord {
  // Kept apart because both the record and toTrelloState need it. A card without the closed field
  // counts as not archived.
  const place = { boardId: card.idBoard, listId: card.idList, isArchived: card.closed === true }
  // An id begins with the second in which it was made.
  const createdDate = new Date(Number.parseInt(card.id.slice(0, 8), 16) * 1000)
  // An id that begins with 5f5e1000 gives 1600000000 seconds, and so a createdDate of
  // 1600000000000 milliseconds. The same date serves as updatedDate when the card has no
  // dateLastActivity.
  const record: TrelloCardRecord = {
    id: card.id,
    ...place,
    number: String(card.idShort),
    title: card.name,
    url: card.url,
    description: null,
    createdDate,
    updatedDate: card.dateLastActivity ? requireDate(card.dateLastActivity) : createdDate,
    closedDate: null,
    author: null,
    assignees: (card.members ?? []).map((member) => ({ ...toTrelloAccount(member), email: null })),
    commentCount: card.badges?.comments ?? null,
    upvoteCount: card.badges?.votes ?? null,
    labels: (card.labels ?? []).map(({ id, name, color }) => ({ id, name, color, description: null })),
    state: toTrelloState(place, lists),
    type: null,
    repository: null,
  }
  return carryReadProvenance(record, card)
}

/** The state of a card. Lists have free names and no kind, so only an archived card counts as done. */
export function toTrelloState(
  { listId, isArchived }: Pick<TrelloCardRecord, 'listId' | 'isArchived'>,
  lists: TrelloListsById,
): ProviderIssueState | null {
  // Without the list there is no name to show, so the state is null even for an archived card.
  // That is the result for every card when no lists are passed.
  const list = lists[listId]
  return list ? { id: listId, name: list.name, color: null, category: isArchived ? 'DONE' : 'TO_DO' } : null
}

/**
 * The picture's size is added to the folder address: a folder ending in /abc becomes /abc/50.png.
 * Assignees of a card go through here too, but their email is then set to null.
 */
export function toTrelloAccount({ id, username, fullName, email, avatarUrl }: TrelloMember): ProviderAccountRecord {
  return {
    id,
    username: username ?? null,
    name: fullName ?? null,
    email: email ?? null,
    avatarUrl: avatarUrl ? `${avatarUrl}/50.png` : null,
    url: null,
  }
}
