/*
 * Pages through several independent reads as if they were one list. Each read is a slot with a
 * stable name, and the cursor of the joined page stores the progress of each slot under that name.
 * A call restores these states, reads the open slots, updates their states and writes them into
 * the next cursor. Callers must therefore pass the same slots and the latest cursor to continue a
 * list.
 */
import { hash } from 'node:crypto'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ProviderRow } from '#common/providers/rows.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { readEach } from '../backend/core.ts'
import { targetKey, type ConnectionTarget } from '../backend/read-targets.ts'
import { repositoryKey, toRepositoryInput, type ConnectionGroup } from '../backend/repo-connections.ts'
import { joinAnswers, type RowPage } from '../backend/row-pages.ts'
import { joinRows } from '../records/row-kinds.ts'
import { parseSlotCursor, writeSlotCursor, type SlotState } from '../records/slot-cursor.ts'

/** One of the several reads behind a page. */
export interface Slot {
  slot: string
  target: ConnectionTarget
  repos?: RepositoryInput[]
}

export interface SlotPosition {
  page: number
  cursor?: string
}

const repositoriesPerSlot = 100

export const slotOfTarget = (target: ConnectionTarget): Slot => ({ slot: targetKey(target), target })

/** Makes slots for repositories. `isCovered` names owners whose repositories another read already includes. */
export function buildRepositorySlots(
  groups: readonly ConnectionGroup[],
  isCovered: (target: ConnectionTarget, owner: string) => boolean,
): Slot[] {
  return groups.flatMap(({ repos, ...target }) => {
    const wanted = repos.filter(({ owner, name }) => owner && name && !isCovered(target, owner))
    // Repositories with the same key are read once; the last one given wins.
    const byKey = new Map(wanted.map((repository) => [repositoryKey(repository), repository]))
    // Sorting makes chunks and names independent of the order given. A changed set of repositories
    // changes the hash, so the affected slot starts afresh instead of resuming with a foreign
    // cursor.
    return [...new ChunkIterator([...byKey.keys()].sort(), repositoriesPerSlot)].map((keys) => ({
      slot: `${target.providerId}:${hash('sha256', [target.connectionId, ...keys].join('\n')).slice(0, 16)}`,
      target,
      repos: keys.map((key) => toRepositoryInput(byKey.get(key)!)),
    }))
  })
}

/**
 * Reads the next page of every unfinished slot, and joins them to one page. A slot that fails is read again with the
 * next page. Failed slots alone don't announce a next page, because the list would never end.
 */
export async function readSlotPages<Own extends Slot, Row extends ProviderRow>(
  slots: readonly Own[],
  { page, cursor }: SlotPosition,
  keyOf: (row: Row) => string,
  read: (slot: Own, position: SlotPosition, isRetry: boolean) => Promise<RowPage<Row>>,
): Promise<RowPage<Row>> {
  const states = parseSlotCursor(cursor)
  // A slot that the cursor doesn't know starts at its own first page, even if the joined list is
  // already at page 3.
  const firstPage = states.size > 0 ? 1 : page
  const open = slots.filter(({ slot }) => !states.get(slot)?.done)
  const pages = await readEach(open, async (own) => {
    const before = states.get(own.slot)
    // A slot with a cursor gets the page number of the joined list; one without continues at the
    // page it noted itself.
    const position = { page: before?.cursor ? page : (before?.retryPage ?? firstPage), cursor: before?.cursor }
    const answer = await read(own, position, before?.failed ?? false)
    const {
      rows,
      isRetried,
      hasMore,
      omissionLimit = before?.omissionLimit,
      omissionTotalCount = before?.omissionTotalCount,
    } = answer
    // The cursor of a last page leads to what that page failed to read.
    const following = hasMore || answer.cursor ? { page: position.page + 1, cursor: answer.cursor } : undefined
    const next = isRetried ? position : following
    // Keeps just one way to go on: done, a cursor or a page number. After page 1 with more to come
    // and no cursor, this is `retryPage: 2`.
    const state: SlotState = !next ? { done: true } : next.cursor ? { cursor: next.cursor } : { retryPage: next.page }
    // The rows of a page that will be read again aren't counted yet, or they would count twice.
    const loaded = (before?.loaded ?? 0) + (isRetried ? 0 : rows.length)
    // `failed` marks a slot that has to go on although it announced no more; its next read gets
    // `isRetry`.
    const known = { loaded, omissionLimit, omissionTotalCount, failed: (next && !hasMore) || undefined }
    states.set(own.slot, { ...withoutUndefined(known), ...state })
    return answer
  })

  const rows = joinRows(keyOf, ...pages.map((own) => own.rows))
  const all = [...states.values()]
  // Left out if no slot knows the number. Otherwise slots without it add their loaded rows: 1000
  // from one and 40 loaded in another give 1040. Finished slots count too.
  const total = (member: 'omissionLimit' | 'omissionTotalCount') =>
    all.some((state) => state[member] !== undefined) && {
      [member]: all.reduce((sum, state) => sum + (state[member] ?? state.loaded ?? 0), 0),
    }
  return {
    rows,
    ...joinAnswers(pages),
    page: {
      currentPage: page,
      itemsPerPage: rows.length,
      ...(pages.some((own) => own.page.truncated) && { truncated: true }),
    },
    hasMore: pages.some(({ hasMore }) => hasMore),
    ...(states.size > 0 && { cursor: writeSlotCursor(states) }),
    ...total('omissionLimit'),
    ...total('omissionTotalCount'),
    ...(pages.length > 0 &&
      pages.every(({ refused }) => refused) && { refused: true, refusalReason: pages[0]?.refusalReason }),
    dropped: pages.reduce((sum, { dropped = 0 }) => sum + dropped, 0),
  }
}
