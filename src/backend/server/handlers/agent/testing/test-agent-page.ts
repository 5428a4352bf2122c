/*
 * Gives a test a server of its own, a signed-in page and a scripted agent. The order counts: the
 * agent must exist before its command can be stored in the settings, and the settings must be
 * stored before a session can name `custom:a`. The helpers build on each other: `request` reports
 * any status, `ask` insists on 200, and the helpers for sessions use `ask`.
 */
import { onTestFinished } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import { transcriptOf } from '#backend/agents/sessions/chat/testing/test-session.ts'
import { startTestServer } from '#backend/server/testing/test-backend.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'

/** Opens a page that is signed in to a server of its own, with a scripted agent. */
export async function openAgentPage(script?: Parameters<typeof scriptedAgent>[0]) {
  // The script is spread last, so a test can replace the empty `opened`.
  const agent = scriptedAgent({ opened: [], ...script })
  // Registered before the server starts, so the agent is disposed of even if that start or the
  // test fails.
  onTestFinished(() => agent[Symbol.dispose]())
  const server = await startTestServer()
  const page = server.signIn()

  const request = async (path: string, body?: unknown, method?: string) => {
    const response = await page.request(path, { body, ...(method && { method }) })
    // The status is handed back and not judged, so tests can also expect a refusal. An answer that
    // isn't JSON makes this throw.
    return { status: response.status, answer: JSON.parse(await response.text()) as unknown }
  }
  /** Sends a request, and fails unless the server carries it out. */
  const ask = async <Answer>(path: string, body?: unknown): Promise<Answer> => {
    const { status, answer } = await request(path, body)
    if (status !== 200) throw new Error(`${path} answered ${status}: ${JSON.stringify(answer)}`)
    return answer as Answer
  }
  const { command, args } = agent
  const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
  await ask('/api/settings', { key: customAgentsKey, value: JSON.stringify(agents) })

  // Fetches the list anew at each call, which is what lets `settled` see a state change.
  const record = async (id: string) => (await ask<SessionRecord[]>('/agent/sessions')).find((each) => each.id === id)!
  return {
    ...server,
    agent,
    page,
    request,
    ask,
    record,
    // Members that a test gives win over the default agent and folder.
    start: async (start: Partial<StartSessionRequest> = {}) =>
      (
        await ask<StartSessionResult>('/agent/sessions', {
          adapterId: 'custom:a',
          worktreePath: server.folder,
          ...start,
        })
      ).sessionId,
    // Any one of the states ends the wait.
    settled: async (id: string, ...states: string[]) =>
      waitUntil(async () => states.includes((await record(id)).state), { what: states.join(' or ') }),
    transcript: async (id: string) => {
      const { updates } = await ask<SessionHistoryPage>(`/agent/session-history?sessionId=${id}`)
      return transcriptOf(updates.map(({ update }) => update))
    },
  }
}
