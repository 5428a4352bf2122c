import type { ProviderPage } from '#common/providers/provider-records.ts'
import type { AzureList } from '../model/wire.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'

export const commonPageSize = 100

/** Reads one page of a list that names the next page in a header. */
export async function readContinuedPage<Raw, Row>(
  rest: AzureRestContext,
  url: string,
  map: (raw: Raw) => Row,
): Promise<ProviderPage<Row[]>> {
  const { body, headers } = await rest.request<AzureList<Raw>>({ url })
  const endCursor = headers['x-ms-continuationtoken'] || null
  return { data: body.value.map((raw) => map(raw)), pageInfo: { hasNextPage: endCursor !== null, endCursor } }
}
