/*
 * Covers two sides of reading automation runs: splitting the request when many tasks wait, and
 * counting the runs that need the person from runs, sessions and tasks together. The first test
 * calls the reader with a fake client, the second renders a small page with the hook.
 */
import { expect, test } from 'vitest'
import type { AutomationRunEntry } from '#common/automations/run.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { aiTriggerRequests } from '#contract/requests/ai-triggers.ts'
import { buildRequestCall } from '#contract/requests/http.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { readAutomationRuns, useRunBuckets } from './triggers.ts'

const runOf = (runId: string) => ({ runId }) as AutomationRunEntry

test('the runs of many waiting tasks are asked for in addresses that a server takes', async () => {
  const lengths: number[] = []
  const client = fakeClient({
    aiTriggers: {
      // Each answer starts with 'newest' again, so the joined result must hold it once although
      // several calls return it.
      async listAutomationRuns(limit, waitingTaskIds) {
        // Builds the path from the real contract, so the measured length includes any encoding.
        lengths.push(buildRequestCall(aiTriggerRequests.listAutomationRuns, [limit, waitingTaskIds]).path.length)
        return [runOf('newest'), ...(waitingTaskIds?.split(',').map(runOf) ?? [])]
      },
    },
  })
  // 450 ids of 36 characters and 449 commas make 16,649 characters, so staying below 8000 takes at
  // least three calls.
  const taskIds = Array.from({ length: 450 }, () => crypto.randomUUID())
  expect(await readAutomationRuns(client, taskIds)).toEqual(['newest', ...taskIds].map(runOf))
  expect(Math.max(...lengths)).toBeLessThan(8000)
  // With no task waiting, the newest runs must still be asked for.
  expect(await readAutomationRuns(client, [])).toEqual([runOf('newest')])
})

test.each([
  { status: 'active', shown: '1 in need' },
  { status: 'on-hold', shown: '0 in need' },
] as const)(
  'of a run whose agent waits for an approval, the badge says $shown while its task is $status',
  async (row) => {
    // The run and the session are tied only by their task 't'; the approval is known from the
    // session alone.
    const run = { runId: 'r', taskId: 't', status: 'running', onThisMachine: true } as AutomationRunEntry
    const session = { id: 's', taskId: 't', state: 'running', awaitingApproval: 'destructive' } as SessionRecord
    const Badge = () => {
      const { runs, buckets } = useRunBuckets()
      const { data: sessions } = useAgentSessions()
      // Shows no count until sessions and runs have arrived. Otherwise an early '0 in need' could
      // satisfy the on-hold row before there was anything to count.
      return sessions && runs.length > 0 && `${buckets.needsYouCount} in need`
    }
    const { screen } = await openTestWindow({
      pages: { dashboard: Badge },
      client: {
        app: { listTasks: async () => [{ id: 't', status: row.status } as TaskSummary] },
        agent: { listSessions: async () => [session] },
        aiTriggers: {
          listTriggers: async () => [],
          listLaunchedTasks: async () => [{ taskId: 't' }],
          listAutomationRuns: async () => [run],
        },
      },
    })
    await expect.element(screen.getByText(row.shown)).toBeInTheDocument()
  },
)
