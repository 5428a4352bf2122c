/*
 * Runs the real server as a child process, kills it while a scripted agent waits for a permission,
 * and starts another on the same data and runtime folders. The question must then still be
 * answerable and the turn must finish. Since the steps build on one session, each waits for the
 * state that the next one needs.
 */
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import { transcriptOf } from '#backend/agents/sessions/chat/testing/test-session.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, startProgram, waitUntil } from '#test/kit/processes.ts'
import { signInAt } from '#test/kit/requests.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'

const program = fileURLToPath(new URL('../../../../server/server.ts', import.meta.url))

test('an agent works on while its server is killed, and its question is still there afterwards', async () => {
  using folder = temporaryFolder({ 'home/.gitconfig': '' })
  // The agent is meant to outlive a killed server, so whatever still names this folder is ended
  // when the test finishes, passed or failed.
  onTestFinished(() => endProcessesNaming(folder.path))
  using agent = scriptedAgent()
  const home = `${folder.path}/home`
  // Both servers get the same data folder and runtime root, without which the second could not
  // find the session or its agent.
  const start = (port: string) =>
    startProgram({
      command: process.execPath,
      args: [program, '--data-dir', `${folder.path}/data`, '--port', port],
      env: { HOME: home, ORVANE_ORBITER_RUNTIME_ROOT: `${folder.path}/runtimes` },
    })
  // Port 0 lets the system pick a free one. The second server takes that same port, so `request`,
  // signed in at the first address, keeps working.
  await using first = await start('0')
  const [address] = await first.waitForOutput(/http:\S+/, 30_000)
  const { port } = new URL(address)
  const request = await signInAt(address)
  const { command, args } = agent
  const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
  await request('/api/settings', { key: customAgentsKey, value: JSON.stringify(agents) })

  // The tool call stops at its permission, which holds the turn open across the kill; the text
  // after it can come only once that is answered.
  const { sessionId } = await request<StartSessionResult>('/agent/sessions', {
    adapterId: 'custom:a',
    worktreePath: home,
    initialPrompt: promptOf({ do: 'tool', call: { title: 'Look' }, permission: {} }, { do: 'say', text: 'Done.' }),
  })
  const record = async () => (await request<SessionRecord[]>('/agent/sessions')).find(({ id }) => id === sessionId)!
  const settled = (state: string) => waitUntil(async () => (await record()).state === state, { what: `${state}` })
  await settled('waiting')
  const [question] = (await record()).pendingRequests!

  await first.kill()
  await using second = await start(port)
  await second.waitForOutput(/http:\S+/, 30_000)
  await settled('waiting')
  const answer = { kind: 'permission', optionId: 'allow' }
  await request('/agent/answer-request', { sessionId, requestId: question!.requestId, answer })
  await settled('unread')
  const history = await request<SessionHistoryPage>(`/agent/session-history?sessionId=${sessionId}`)
  const said = transcriptOf(history.updates.map(({ update }) => update))
  // Earlier entries are cut off. Were the question missing, `indexOf` would give -1, leaving just
  // the last entry, and the comparison would fail.
  expect(said.slice(said.indexOf('permission_request'))).toEqual([
    'permission_request',
    'permission: allow',
    'tool_call_update in_progress',
    'tool_call_update completed',
    'agent: Done.',
    'ended: end_turn',
  ])
  // The numbers must run 1, 2, 3 and so on, so the change of server neither lost nor repeated an
  // update.
  expect(history.updates.map(({ seq }) => seq)).toEqual(history.updates.map((_, index) => index + 1))
  // A single start in the agent's own log shows that the second server went on with the running
  // process and did not launch a new one.
  expect(agent.log().filter(({ kind }) => kind === 'start')).toHaveLength(1)
}, 120_000)
