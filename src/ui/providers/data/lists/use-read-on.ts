import type { UseInfiniteQueryResult } from '@tanstack/react-query'
import { useEffect } from 'react'

type ReadList = Pick<
  UseInfiniteQueryResult,
  'data' | 'hasNextPage' | 'isFetching' | 'isPlaceholderData' | 'isError' | 'fetchNextPage'
>

/** Reads the further pages of a list without anybody scrolling there, as long as they are wanted. */
export function useReadOn(list: ReadList, isWanted: boolean): void {
  const { data, hasNextPage, isFetching, isPlaceholderData, isError, fetchNextPage } = list
  const isDue = isWanted && hasNextPage && !isFetching && !isPlaceholderData && !isError
  useEffect(() => {
    // Several components may show the list.
    if (isDue) void fetchNextPage({ cancelRefetch: false })
    // With each page: it may come so fast that nobody sees the list being read.
  }, [data, isDue, fetchNextPage])
}
