import { useQueries, type UseQueryOptions, type UseQueryResult } from '@tanstack/react-query'
import { useMemo } from 'react'

/** The results of several queries of one kind, by the key of each. */
export interface ManyReads<Answer> {
  loaded: ReadonlyMap<string, Answer>
  /** The keys whose read failed and that have no earlier answer, in the order of the requests. */
  failed: readonly string[]
  pending: readonly string[]
  /** The first failure. */
  error: Error | null
  /** Repeats the failed reads. */
  retry: () => void
}

export interface KeyedRead<Answer> {
  key: string
  // oxlint-disable-next-line typescript/no-explicit-any -- the library's options are invariant in the key
  query: UseQueryOptions<Answer, Error, Answer, any>
}

/** Runs several queries. The result stays the same object until one of them has something new. */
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

/** Plain lists, because the query library compares those with the previous ones and keeps equal parts. */
const collect = <Answer>(results: readonly UseQueryResult<Answer>[]) => ({
  answers: results.map(({ data }) => data),
  errors: results.map(({ data, error }) => (data === undefined ? error : null)),
  pending: results.map(({ isLoading }) => isLoading),
  retries: results.map(({ refetch }) => refetch),
})

type CollectedReads<Answer> = ReturnType<typeof collect<Answer>>

/** Marks which files a query is about, so that only queries of changed files are repeated. */
export interface FilesMeta {
  /** Paths relative to the worktree. */
  files: readonly string[]
  [name: string]: unknown
}
