/*
 * Asks the back end for the texts of search requests and gives one combined answer for each
 * request key. useSearchAnswers sorts the distinct texts into those for tasks and those for chats
 * and reads each through a cached query of its own, whose function asks a batcher, so that texts
 * wanted together share a call. chatsAnswer and taskTextAnswer bring the reads into one form, and
 * combineSearchAnswers joins them.
 */
import { useQueries, type UseQueryResult } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { TaskTextMatch } from '#common/task-query/text-match.ts'
import { distinct, searchSources } from '#common/task-query/tokens.ts'
import type { SessionMatches } from '#common/transcript-search/records.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createQueryBatcher } from './query-batcher.ts'
import {
  combineSearchAnswers,
  isTextSource,
  searchRequestKey,
  type AsyncSearchAnswer,
  type SearchRequest,
  type SourceAnswer,
} from '#common/task-query/search-request.ts'

const mostInBatch = 20
/** Whoever deletes a letter again finds what there was. */
const keepAnswersMs = 60_000
/** Agents go on talking, and no event tells of each message. */
const chatsStaleMs = 10_000

function createSearchers({ agent, app }: BackendClient) {
  const shared = { keyOf: (text: string) => text, max: mostInBatch }
  return {
    taskText: createQueryBatcher<string, TaskTextMatch[]>({
      ...shared,
      // Asks for all text sources, whatever a request is limited to, because the cache key holds
      // only the text. taskTextAnswer later keeps the sources that the request wants.
      async send(texts) {
        // Names are in the rows, and the archive is searched by its own list.
        const queries = texts.map((query) => ({ query, sources: searchSources.filter(isTextSource) }))
        // The batcher assigns answers by position, so they must stand in the order of the texts.
        return (await app.matchTaskText({ queries, isOpen: true })).answers
      },
    }),
    chats: createQueryBatcher<string, SessionMatches>({
      ...shared,
      async send(queries) {
        const { answers, progress } = await agent.searchTranscriptMatches({ queries })
        // Each text gets its own answer in a list of one, as if it had been asked alone, and the
        // progress of the whole call.
        return answers.map((answer) => ({ answers: [answer], progress }))
      },
    }),
  }
}
/**
 * The batchers must outlive a render and be shared by all users of a client, or their questions
 * would never meet in one queue.
 */
const searchersOf = new WeakMap<BackendClient, ReturnType<typeof createSearchers>>()

interface Read<Answer> {
  data: Answer | undefined
  isError: boolean
}

/** What is equal stays the same object, so that rows are filtered anew only when there is something new. */
const readsOf = <Answer>(results: readonly UseQueryResult<Answer>[]): Read<Answer>[] =>
  results.map(({ data, isError }) => ({ data, isError }))

/**
 * Used only where there is no data. When a later read fails, the data from before is still there
 * and goes on being shown.
 */
const stateOf = (read: Read<unknown> | undefined): SourceAnswer => ({
  status: read?.isError ? 'unavailable' : 'pending',
})

const inChats = ['chats'] as const

function chatsAnswer(read: Read<SessionMatches> | undefined): SourceAnswer {
  const answer = read?.data?.answers[0]
  if (!answer) return stateOf(read)
  if (answer.status === 'unavailable' || answer.status === 'inactive') return { status: answer.status }
  // Sessions without a task are dropped, and several sessions of one task become one hit.
  return {
    status: 'ok',
    ignoresWords: answer.ignored.length > 0,
    hits: new Map(answer.sessions.flatMap(({ taskId }) => (taskId === null ? [] : [[taskId, inChats]]))),
  }
}

function taskTextAnswer(read: Read<TaskTextMatch[]> | undefined, { taskText }: SearchRequest): SourceAnswer {
  if (!read?.data) return stateOf(read)
  const found = read.data.flatMap(({ taskId, sources }) => {
    // A task found only in places that the request leaves out is no hit: found in files while only
    // notes are wanted, it drops out.
    const places = sources.filter(isTextSource).filter((source) => taskText?.sources.includes(source))
    return places.length > 0 ? [[taskId, places] as const] : []
  })
  return { status: 'ok', hits: new Map(found) }
}

/** What the back end finds for each of the searches, by their keys. */
export function useSearchAnswers(requests: readonly SearchRequest[]): ReadonlyMap<string, AsyncSearchAnswer> {
  const client = useBackendClient()
  const searchers = searchersOf.getOrInsertComputed(client, createSearchers)
  const textsOf = (wanted: readonly SearchRequest[]) => distinct(wanted.map(({ text }) => text))
  const ofTasks = textsOf(requests.filter(({ taskText }) => taskText))
  const ofChats = textsOf(requests.filter(({ chats }) => chats))
  // Answers about tasks don't grow stale with time; the chats set a shorter time below.
  const options = { staleTime: Infinity, gcTime: keepAnswersMs }
  const taskReads = useQueries({
    queries: ofTasks.map((text) => ({
      ...options,
      queryKey: queryKeys.taskTextMatches(text),
      queryFn: ({ signal }: { signal: AbortSignal }) => searchers.taskText.ask(text, signal),
    })),
    combine: readsOf<TaskTextMatch[]>,
  })
  const chatReads = useQueries({
    queries: ofChats.map((text) => ({
      ...options,
      staleTime: chatsStaleMs,
      queryKey: queryKeys.transcriptMatches({ queries: [text] }),
      queryFn: ({ signal }: { signal: AbortSignal }) => searchers.chats.ask(text, signal),
    })),
    combine: readsOf<SessionMatches>,
  })
  // The lists are new arrays in each render. As a string they compare by content, so the memo
  // below holds while the texts are the same.
  const asked = JSON.stringify([ofTasks, ofChats])
  return useMemo(() => {
    // A text that one side wasn't asked for has the index -1 there, which gives no read and a
    // pending answer. The request goes along to tell what was wanted.
    const [tasks, chats] = JSON.parse(asked) as string[][]
    return new Map(
      requests.map((request) => [
        searchRequestKey(request),
        combineSearchAnswers(
          request,
          chatsAnswer(chatReads[chats!.indexOf(request.text)]),
          taskTextAnswer(taskReads[tasks!.indexOf(request.text)], request),
        ),
      ]),
    )
  }, [requests, asked, taskReads, chatReads])
}
