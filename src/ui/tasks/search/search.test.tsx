/*
 * Renders the paging hook in two small buttons, one for a text that is too short and one that
 * finds pages. Each label spells out the hook's state, and a click asks for the next page from a
 * mocked search.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { TranscriptSearchPage, TranscriptSearchRequest } from '#common/transcript-search/records.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useTranscriptSearchPages } from './transcript-pages.ts'

test('all conversations are searched page by page, and a short text is not looked for', async () => {
  const next = Promise.withResolvers<void>()
  const searchTranscripts = vi.fn<(request: TranscriptSearchRequest) => Promise<TranscriptSearchPage>>(
    async ({ cursor }) => {
      // Holds back the second page, so that the state 'on its way' can be seen.
      if (cursor) await next.promise
      return { status: 'ok', sessions: [], nextCursor: cursor ? null : 'second' } as unknown as TranscriptSearchPage
    },
  )
  function Search({ text }: { text: string }) {
    const { pages, status, hasMore, fetchingMore, fetchMore } = useTranscriptSearchPages(text)
    const more = fetchingMore ? 'on its way' : hasMore ? 'more' : 'all'
    return <button onClick={fetchMore}>{`${text}: ${status}, ${pages.length}, ${more}`}</button>
  }
  const Both = () => ['  ab ', 'cart'].map((text) => <Search key={text} text={text} />)
  await openTestWindow({ pages: { dashboard: Both }, client: { agent: { searchTranscripts } } })
  await expect.element(page.getByText('ab : too-short, 0, all')).toBeVisible()
  await page.getByText('cart: ok, 1, more').click()
  // This click comes while the page is on its way and must not ask again: the calls below are two,
  // not three.
  await page.getByText('cart: ok, 1, on its way').click()
  next.resolve()
  await expect.element(page.getByText('cart: ok, 2, all')).toBeVisible()
  expect(searchTranscripts.mock.calls.map(([{ query, cursor }]) => [query, cursor])).toEqual([
    ['cart', null],
    ['cart', 'second'],
  ])
})
