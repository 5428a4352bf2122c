/*
 * Drives the account meter and its redemption dialog in a browser against a fake back end. Each
 * test opens a window with `openMeter`, swaps `shown.usage` to decide what the next usage read
 * returns, and inspects the calls of a mocked `redeem` to see which credit and request id were
 * sent. Both tests begin with failed redemptions, since that is where a second credit could be
 * lost.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { UsageResetOutcome, UsageResult } from '#common/agents/usage.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AccountUsageMeter } from './usage-meter.tsx'

const hourMs = 3_600_000
/**
 * The credit names `five_hour`, which stands for the `5h` window, so the `7d` window at 40 per
 * cent isn't part of the reset. Without a `creditId` the snapshot has no credits and the meter
 * offers none.
 */
const usageWith = (usedPct: number, creditId?: string): UsageResult => ({
  adapterId: 'one',
  error: null,
  snapshot: {
    adapterId: 'one',
    fetchedAt: Date.now(),
    windows: [
      { kind: '5h', usedPct, resetAt: Date.now() + 3 * hourMs, durationMs: 5 * hourMs },
      { kind: '7d', usedPct: 40, resetAt: Date.now() + 90 * hourMs, durationMs: 168 * hourMs },
    ],
    ...(creditId && { resetCredits: { availableCount: 2, credits: [{ id: creditId, refills: ['five_hour'] }] } }),
  },
})

async function openMeter(redeem: (credit: string, request: string) => Promise<UsageResetOutcome>) {
  // Kept in an object so that a test can replace the usage after the window has opened. An `Error`
  // in its place makes the read fail.
  const shown = { usage: usageWith(100, 'credit') as UsageResult | Error }
  await openTestWindow({
    pages: { dashboard: () => <AccountUsageMeter adapterId="one" accountId="home" accountName="ada@example.com" /> },
    client: {
      getCallerId: async () => 'me',
      agent: {
        listAdapters: async () => [{ id: 'one', supportsUsage: true } as AgentListEntry],
        async getUsageSnapshot() {
          if (shown.usage instanceof Error) throw shown.usage
          return shown.usage
        },
        subscribeUsage: async () => {},
        unsubscribeUsage: async () => {},
        redeemUsageReset: (_adapterId, credit, request) => redeem(credit, request),
      },
    },
  })
  // Goes from the meter to the dialog's second step. The double click on Continue checks that its
  // second click doesn't already confirm the spending.
  const open = async () => {
    await page.getByRole('button', { name: 'Usage of ada@example.com' }).click()
    await page.getByRole('button', { name: 'Use one…' }).click()
    await page.getByRole('button', { name: 'Continue' }).dblClick()
  }
  return { shown, open }
}
const screenshot = (name: string) => page.screenshot({ path: `../../../../.cache/screenshots/usage-${name}.png` })

beforeEach(async () => {
  // Local storage outlives a test, and both tests use the same account and credit id.
  localStorage.clear()
  await page.viewport(900, 600)
})

test('a reset that is tried again, also from a new dialog, counts as one', async () => {
  const redeem = vi.fn<(credit: string, request: string) => Promise<UsageResetOutcome>>()
  redeem.mockRejectedValue(new Error('No answer'))
  const { open, shown } = await openMeter(redeem)
  await page.getByRole('button', { name: 'Usage of ada@example.com' }).click()
  await expect.element(page.getByText('2 resets left')).toBeVisible()
  await screenshot('card')
  // Closes the card, because `open` begins by clicking the meter itself.
  await userEvent.keyboard('{Escape}')
  await open()
  await expect.element(page.getByText('5 hours: 100% used')).toBeVisible()
  // The double click in `open` has reached the second step, but nothing may be sent yet.
  expect(redeem).not.toHaveBeenCalled()
  await screenshot('redeem')
  await page.getByRole('button', { name: 'Use the reset' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('No answer')
  await page.getByRole('button', { name: 'Retry' }).click()
  // The usage can still be read after the first failure and still offers the credit, so Retry
  // sends a second request straight away.
  await vi.waitFor(() => expect(redeem).toHaveBeenCalledTimes(2))
  await page.getByRole('button', { name: 'Cancel' }).click()

  // From here on the redemption succeeds, and the read that follows it finds 0 per cent and no
  // credit.
  redeem.mockImplementation(async () => {
    shown.usage = usageWith(0)
    return { code: 'reset', windowsReset: 1 }
  })
  await open()
  await page.getByRole('button', { name: 'Use the reset' }).click()
  await expect.element(page.getByText('Your usage begins anew.')).toBeVisible()
  // The three calls, two from the first dialog and one from the second, must agree in both credit
  // and request id. Joined to text, they then leave a single entry in the set.
  expect(new Set(redeem.mock.calls.map((call) => call.join())).size).toBe(1)
})

test('a credit that is gone by now spends no other one, and one whose fate nobody knows is not offered again', async () => {
  const redeem = vi.fn<(credit: string, request: string) => Promise<UsageResetOutcome>>()
  const { open, shown } = await openMeter(redeem)
  await open()
  // Both the redemption and the read after it fail, so the cached snapshot is emptied and nobody
  // can tell whether the credit is gone.
  redeem.mockImplementation(async () => {
    shown.usage = new Error('Offline')
    throw new Error('No answer')
  })
  await page.getByRole('button', { name: 'Use the reset' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('No answer')
  shown.usage = usageWith(100, 'another credit')
  const retry = page.getByRole('button', { name: 'Retry' })
  // The first Retry finds no snapshot and only reads the usage again. The second one compares the
  // credits and finds `another credit` in place of the confirmed one.
  await retry.click()
  await expect.element(page.getByText('5 hours: 100% used')).toBeVisible()
  await retry.click()
  await expect.element(page.getByText('What can be reset has changed meanwhile')).toBeVisible()
  // Still the one failed call: neither Retry has sent anything.
  expect(redeem).toHaveBeenCalledTimes(1)
})
