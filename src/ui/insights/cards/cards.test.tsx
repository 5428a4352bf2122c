/*
 * Takes the totals card through a failed read of the metric list and the repeat that the person
 * asks for.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { MetricDescriptor } from '#common/insights/metrics.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TotalsCard } from './totals.tsx'

test('a card says that it could not be read, and is read again when asked, also without knowing the metrics', async () => {
  const listMetrics = vi.fn<() => Promise<MetricDescriptor[]>>(async () => [])
  // Just the first call fails. The second gives an empty list, so no metric has a definition, and
  // the error must go away all the same.
  listMetrics.mockRejectedValueOnce(new Error('The connection is lost.'))
  await openTestWindow({
    pages: { dashboard: () => <TotalsCard period="7d" query={{ range: { from: 0, to: 1 } }} /> },
    client: { insights: { listMetrics } },
  })
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByText('These figures could not be read')).not.toBeInTheDocument()
  expect(listMetrics).toHaveBeenCalledTimes(2)
})
