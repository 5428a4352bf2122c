import type { FetchQueryOptions, QueryClient, QueryFunction } from '@tanstack/react-query'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'

/**
 * Reads a query again, whatever the cache has. Answers true only when the answer came, was accepted, and is still
 * wanted.
 */
export async function fetchAndValidateQuery<Data>(
  queryClient: QueryClient,
  options: FetchQueryOptions<Data>,
  validate: (data: Data) => boolean,
): Promise<boolean> {
  const { queryFn, queryKey } = options
  if (typeof queryFn !== 'function') return false
  await cancelRead(queryClient, queryKey)

  let signal: AbortSignal | undefined
  let isAccepted = false
  const validated: QueryFunction<Data> = async (context) => {
    ;({ signal } = context)
    const data = await queryFn(context)
    isAccepted = validate(data)
    return data
  }
  try {
    await queryClient.fetchQuery({ ...options, queryFn: validated, staleTime: 0, retry: false })
  } catch {
    isAccepted = false
  }
  // Later reads have nothing to do with this one.
  const query = queryClient.getQueryCache().find<Data>({ queryKey, exact: true })
  if (query?.options.queryFn === validated) query.setOptions({ ...query.options, queryFn })
  return isAccepted && !signal?.aborted
}
