import { expect, test } from 'vitest'
import type { AutomationRunEntry } from '#common/automations/run.ts'
import { aiTriggerRequests } from '#contract/requests/ai-triggers.ts'
import { buildRequestCall } from '#contract/requests/http.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { readAutomationRuns } from './triggers.ts'

const runOf = (runId: string) => ({ runId }) as AutomationRunEntry

test('the runs of many waiting tasks are asked for in addresses that a server takes', async () => {
  const lengths: number[] = []
  const client = fakeClient({
    aiTriggers: {
      async listAutomationRuns(limit, waitingTaskIds) {
        lengths.push(buildRequestCall(aiTriggerRequests.listAutomationRuns, [limit, waitingTaskIds]).path.length)
        return [runOf('newest'), ...(waitingTaskIds?.split(',').map(runOf) ?? [])]
      },
    },
  })
  const taskIds = Array.from({ length: 450 }, () => crypto.randomUUID())
  expect(await readAutomationRuns(client, taskIds)).toEqual(['newest', ...taskIds].map(runOf))
  expect(Math.max(...lengths)).toBeLessThan(8000)
  expect(await readAutomationRuns(client, [])).toEqual([runOf('newest')])
})
