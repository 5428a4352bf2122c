import type { SearchRefusal } from '#common/transcript-search/records.ts'
import { readIdQuery } from './id-query.ts'
import { distinct, orderSources, searchSources, type SearchSource } from './tokens.ts'

/** Where a task can have words that its row doesn't show. */
export type SearchPlace = Exclude<SearchSource, 'name'>
export type TextSource = Exclude<SearchPlace, 'chats'>

/** What a search asks of the back end, beside what the page knows itself. */
export interface SearchRequest {
  text: string
  chats: boolean
  /** Null: none of them. */
  taskText: { sources: TextSource[] } | null
}

/** Where the words were found, by task id. */
export type SearchHits = ReadonlyMap<string, readonly SearchPlace[]>

export interface LeftOutSource {
  source: SearchSource
  /** `too-short`: conversations can't be searched for all of the words. */
  reason: SearchRefusal | 'too-short'
}

export interface AsyncSearchAnswer {
  pending: boolean
  hits: SearchHits
  /** What could not be searched. */
  leftOut: LeftOutSource[]
}

export type SourceAnswer =
  | { status: 'ok'; hits: SearchHits; ignoresWords?: boolean }
  | { status: 'pending' | SearchRefusal }

export const noHits: SearchHits = new Map()

export function mergeHits(one: SearchHits, other: SearchHits): SearchHits {
  if (one.size === 0) return other
  if (other.size === 0) return one
  const merged = new Map(one)
  for (const [taskId, places] of other) merged.set(taskId, distinct([...(merged.get(taskId) ?? []), ...places]))
  return merged
}

export const isTextSource = (source: SearchSource): source is TextSource => source !== 'name' && source !== 'chats'

/** What a query asks of the back end; undefined when names are all that is searched. */
export function searchRequestOf(q = '', searchIn?: readonly SearchSource[]): SearchRequest | undefined {
  const text = q.trim().replace(/\s+/g, ' ')
  const sources: readonly SearchSource[] = searchIn?.length ? orderSources(searchIn) : searchSources
  const ofTexts = sources.filter(isTextSource)
  const chats = sources.includes('chats')
  if (text === '' || readIdQuery(text) || (!chats && ofTexts.length === 0)) return undefined
  return { text, chats, taskText: ofTexts.length > 0 ? { sources: ofTexts } : null }
}

export const searchRequestKey = ({ text, chats, taskText }: SearchRequest): string =>
  JSON.stringify([text, chats, taskText?.sources ?? []])

/** Nothing found is the same object each time, so that no list is filtered anew for it. */
const hitsOf = (answer: SourceAnswer | undefined) =>
  answer?.status === 'ok' && answer.hits.size > 0 ? answer.hits : noHits

/** An answer that is missing is still to come. */
export function combineSearchAnswers(
  request: SearchRequest,
  chats: SourceAnswer = { status: 'pending' },
  taskText: SourceAnswer = { status: 'pending' },
): AsyncSearchAnswer {
  const ofChats = request.chats ? chats : undefined
  const ofTexts = request.taskText ? taskText : undefined
  const leftOut: LeftOutSource[] = []
  if (ofChats?.status === 'unavailable' || ofChats?.status === 'inactive') {
    leftOut.push({ source: 'chats', reason: ofChats.status })
  }
  if (ofChats?.status === 'ok' && ofChats.ignoresWords) leftOut.push({ source: 'chats', reason: 'too-short' })
  if (ofTexts?.status === 'unavailable') {
    leftOut.push(...request.taskText!.sources.map((source) => ({ source, reason: 'unavailable' as const })))
  }
  return {
    pending: ofChats?.status === 'pending' || ofTexts?.status === 'pending',
    hits: mergeHits(hitsOf(ofTexts), hitsOf(ofChats)),
    leftOut,
  }
}
