import type { BitbucketPage } from './cloud-wire.ts'

/**
 * The number of the page that the `next` link leads to; null on the last one. The link is never followed as it stands: it
 * would get the token wherever it leads.
 */
export function nextPageOf({ next, page: answered }: Partial<BitbucketPage<unknown>>, asked: number): number | null {
  if (!next) return null
  const named = Number(URL.parse(next)?.searchParams.get('page') ?? Number.NaN)
  return Number.isInteger(named) ? named : (answered ?? asked) + 1
}
