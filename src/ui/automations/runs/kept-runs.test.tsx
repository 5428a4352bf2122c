/*
 * Checks in a browser page that pinning and clearing runs add to the stored setting and don't
 * replace it with what the page had loaded. Each test mounts a one-button component as the
 * dashboard over a fake client, whose settings live in a local variable. It clicks the button,
 * then looks at the page and at the stored text.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { AutomationRunEntry } from '#common/automations/run.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useClearedRunIds, useClearRuns, usePinnedRuns } from './kept-runs.ts'

/**
 * Without a `taskId`, the run has `run:mine` as its only pin key.
 */
const run = { runId: 'mine' } as AutomationRunEntry

function Pin() {
  const pins = usePinnedRuns()
  const isPinned = pins.isPinned(run)
  return <button onClick={() => pins.setPinned(run, !isPinned)}>{isPinned ? 'Unpin' : 'Pin'}</button>
}

test('pinning a run keeps the pins that another window has set meanwhile', async () => {
  let pins = '["run:old"]'
  await openTestWindow({
    pages: { dashboard: Pin },
    client: {
      app: {
        getSettings: async () => [{ key: 'automations.pinnedRuns', value: pins }],
        setSetting: async (_key, value) => void (pins = value),
      },
    },
  })
  await expect.element(page.getByText('Pin', { exact: true })).toBeVisible()
  const theirs = Array.from({ length: 60 }, (_, index) => `run:${index}`)
  // The setting changes behind the page, which has read only `run:old` so far. The expected result
  // needs the value as it is when the pin is written.
  pins = JSON.stringify(theirs)
  await page.getByText('Pin', { exact: true }).click()
  await expect.element(page.getByText('Unpin')).toBeVisible()
  // The new pin goes first and theirs keep their order. `run:old` is gone, as the newer value no
  // longer had it.
  await expect.poll(() => JSON.parse(pins)).toEqual(['run:mine', ...theirs])
})

function Clear() {
  const clearRuns = useClearRuns()
  return <button onClick={() => clearRuns([run.runId])}>{useClearedRunIds().join()}</button>
}

test('a run that is cleared here is cleared on every device, beside those that were cleared there', async () => {
  const stored = new Map([['automations.clearedRuns', '["theirs"]']])
  await openTestWindow({
    pages: { dashboard: Clear },
    client: {
      app: {
        getSettings: async () => [...stored].map(([key, value]) => ({ key, value })),
        setSetting: async (key, value) => void stored.set(key, value),
      },
    },
  })
  // The button's text is the list of cleared ids, so it is found by the id that was stored before.
  await page.getByText('theirs').click()
  await expect.element(page.getByText('mine,theirs')).toBeVisible()
  await expect.poll(() => stored.get('automations.clearedRuns')).toBe('["mine","theirs"]')
})
