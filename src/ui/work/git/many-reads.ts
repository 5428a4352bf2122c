import { useQueries, type UseQueryOptions, type UseQueryResult } from '@tanstack/react-query'
import { useMemo } from 'react'

/** Many reads of one kind, each by the key of what it is about. */
export interface ManyReads<Answer> {
  loaded: ReadonlyMap<string, Answer>
  /** Keys without an answer whose read failed, in the order in which they were asked for. */
  failed: readonly string[]
  pending: readonly string[]
  /** The first failure. */
  error: Error | null
  /** Makes the failed reads anew. */
  retry: () => void
}

export interface KeyedRead<Answer> {
  key: string
  // oxlint-disable-next-line typescript/no-explicit-any -- the library's options are invariant in the key
  query: UseQueryOptions<Answer, Error, Answer, any>
}

/** Answers the same object as long as no read says anything new. */
export function useManyReads<Answer>(reads: readonly KeyedRead<Answer>[]): ManyReads<Answer> {
  const results = useQueries({
    queries: reads.map(({ query }) => query),
    combine: collect as (results: UseQueryResult<Answer>[]) => CollectedReads<Answer>,
  })
  const names = JSON.stringify(reads.map(({ key }) => key))
  return useMemo(() => {
    const keys = JSON.parse(names) as string[]
    const { answers, errors, pending, retries } = results
    return {
      loaded: new Map(
        keys.flatMap((key, index) => (answers[index] === undefined ? [] : [[key, answers[index] as Answer]])),
      ),
      failed: keys.filter((_, index) => errors[index]),
      pending: keys.filter((_, index) => pending[index]),
      error: errors.find(Boolean) ?? null,
      retry: () => retries.forEach((retry, index) => errors[index] && void retry()),
    }
  }, [names, results])
}

/** Plain lists: the library compares them with those before, and keeps what is the same. */
const collect = <Answer>(results: readonly UseQueryResult<Answer>[]) => ({
  answers: results.map(({ data }) => data),
  errors: results.map(({ data, error }) => (data === undefined ? error : null)),
  pending: results.map(({ isLoading }) => isLoading),
  retries: results.map(({ refetch }) => refetch),
})

type CollectedReads<Answer> = ReturnType<typeof collect<Answer>>

/** What a read is about, for those who read again only what changed. */
export interface FilesMeta {
  /** Relative to the worktree. */
  files: readonly string[]
  [name: string]: unknown
}
