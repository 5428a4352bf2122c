import { hashKey, type QueryClient, type QueryKey } from '@tanstack/react-query'

/** Hears whenever a read gets new data: from the back end, or (`manual`) written by the page. */
export function onQuerySuccess(
  queryClient: QueryClient,
  queryKey: QueryKey,
  listener: (update: { manual: boolean }) => void,
): () => void {
  const hash = hashKey(queryKey)
  return queryClient.getQueryCache().subscribe((event) => {
    if (event.type !== 'updated' || event.action.type !== 'success' || event.query.queryHash !== hash) return
    listener({ manual: event.action.manual === true })
  })
}
