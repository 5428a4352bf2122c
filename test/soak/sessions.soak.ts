/*
 * Lets one scripted agent answer prompt after prompt while the server is restarted twice in each
 * turn, and checks that nothing is lost or doubled. A turn is tried three times under the same
 * prompt id: the first two tries run into a restart, the third must reach the end. Then the whole
 * transcript since the first turn is compared with the expected one. Agent and session are shared
 * by all rounds, so a fault in an early turn can't be hidden by later ones.
 */
import { deepStrictEqual } from 'node:assert'
import { setTimeout as sleep } from 'node:timers/promises'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { signInAt, type PageRequest } from '#test/kit/requests.ts'
import { promptOf, scriptedAgent, type ScriptedAgent } from '#test/kit/scripted-agent.ts'
import { startServer } from '#test/kit/server.ts'
import type { Soak } from './soak.ts'

/** A little more than a whole turn takes when nobody disturbs it. */
const turnMs = 900
const recoveryMs = 30_000

export default {
  what: 'servers that are killed at random moments while an agent answers',
  rounds: 100,
  async run(rounds) {
    using agent = scriptedAgent()
    await using server = await startServer()
    const request = await signInAt(server.signInAddress)
    const { command, args } = agent
    // The id given here makes the adapter id custom:a with which the session is started below.
    const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
    await request('/api/settings', { key: customAgentsKey, value: JSON.stringify(agents) })
    await request('/api/trusted-folders-add', { path: agent.folder })
    const start = { adapterId: 'custom:a', worktreePath: agent.folder }
    const { sessionId } = await request<StartSessionResult>('/agent/sessions', start)
    const page: Page = { request, sessionId }

    for (let turn = 0; turn < rounds; turn++) {
      // The second one often strikes while the server is still looking for its agents.
      const killsAfterMs = [turnMs, turnMs / 2].map((ms) => Math.floor(Math.random() * ms))
      try {
        for (const killAfterMs of killsAfterMs) {
          const interrupted = takeTurn(page, turn)
          // It fails together with the server, wherever it stands.
          interrupted.catch(() => {})
          await sleep(killAfterMs)
          await server.restart()
          // The try must be over before the next one starts. Two at once could both miss the
          // prompt in the transcript and both send it.
          await interrupted.catch(() => {})
        }
        await takeTurn(page, turn)
        await check(page, agent, turn + 1)
      } catch (err) {
        const output = server.program.output.slice(-4000)
        const kills = killsAfterMs.join(' and ')
        throw new Error(`Turn ${turn}, killed after ${kills} ms. The server printed:\n${output}`, { cause: err })
      }
    }
  },
} satisfies Soak

interface Page {
  request: PageRequest
  sessionId: string
}

/**
 * Depends on the turn alone, so that a repeated try recognises the prompt of the one before.
 */
const promptIdOf = (turn: number) => `prompt-${turn}`
/**
 * Turn 3 gives 3.0 3.1 and so on up to 3.39, so a piece that is missing, doubled or out of place
 * changes the text.
 */
const answerTo = (turn: number) => Array.from({ length: 40 }, (_, word) => `${turn}.${word}`).join(' ')
const endOf = (turn: number) => ` End of ${turn}.`

/** Sends the turn's prompt, unless it has arrived already, and answers what the agent asks, up to the end of the turn. */
async function takeTurn(page: Page, turn: number): Promise<void> {
  const { request, sessionId } = page
  const promptId = promptIdOf(turn)
  if (!(await readUpdates(page)).some((update) => 'promptId' in update && update.promptId === promptId)) {
    const prompt = promptOf(
      { do: 'say', text: answerTo(turn), everyMs: 12 },
      { do: 'tool', call: { title: `Look ${turn}` }, permission: {} },
      { do: 'say', text: endOf(turn), everyMs: 30 },
    )
    await request('/agent/send-prompt', { sessionId, prompt, promptId })
  }
  // Holds what the last look saw, for the message if the wait times out.
  let state = 'unknown'
  // Called over and over by waitUntil. It also allows what the agent asks, as nobody else answers
  // the permission request of the script.
  const isOver = async () => {
    const record = (await request<SessionRecord[]>('/agent/sessions')).find(({ id }) => id === sessionId)
    state = `${record?.state} ${JSON.stringify(record?.lastError ?? '')}`
    const [question] = record?.pendingRequests ?? []
    if (question) {
      const answer = { kind: 'permission', optionId: 'allow' }
      await request('/agent/answer-request', { sessionId, requestId: question.requestId, answer })
    }
    // Turns count from 0, so turn 2 is over once the transcript has three ends. The state alone
    // won't do, since it may still be that of the turn before.
    return record?.state === 'unread' && (await readUpdates(page)).filter(isEnd).length > turn
  }
  await waitUntil(isOver, { what: () => `the end of turn ${turn}; the session is ${state}`, timeoutMs: recoveryMs })
}

/**
 * A closed turn ends the wait as well, so that check() can report it at once instead of the wait
 * running into its time limit.
 */
const isEnd = ({ type }: SessionUpdate) => type === 'turn_complete' || type === 'turn_closed'

const readHistory = ({ request, sessionId }: Page) =>
  request<SessionHistoryPage>(`/agent/session-history?sessionId=${sessionId}`)

const readUpdates = async (page: Page) => (await readHistory(page)).updates.map(({ update }) => update)

/** Throws unless one agent heard every prompt once, and all that it did stands in the transcript once. */
async function check(page: Page, agent: ScriptedAgent, turns: number): Promise<void> {
  const { updates } = await readHistory(page)
  const expected = Array.from({ length: turns }, (_, turn) => turn)
  // A single start shows that the agent outlived every restart of the server, and the sequence
  // numbers must run from 1 without a gap.
  deepStrictEqual(
    {
      starts: agent.log().filter(({ kind }) => kind === 'start').length,
      heard: agent.received('session/prompt').length,
      numbers: updates.map(({ seq }) => seq),
      transcript: linesOf(updates.map(({ update }) => update)),
    },
    {
      starts: 1,
      heard: turns,
      numbers: updates.map((_, index) => index + 1),
      transcript: expected.flatMap((turn) => [
        promptIdOf(turn),
        answerTo(turn),
        'tool_call',
        'asked',
        'allow',
        'tool_call_update in_progress',
        'tool_call_update completed',
        endOf(turn),
        'end_turn',
      ]),
    },
  )
}

/** What matters of a transcript; pieces of one text make one line. */
function linesOf(updates: SessionUpdate[]): string[] {
  const lines: string[] = []
  let isSpeaking = false
  for (const update of updates) {
    const line = describe(update)
    // An update without a line leaves isSpeaking as it is, so it doesn't split the speech around
    // it.
    if (line === undefined) continue
    const isSpeech = update.type === 'session_update' && update.update.sessionUpdate === 'agent_message_chunk'
    // The last line is taken off and put back longer: the chunks "3.0 " and "3.1" become the one
    // line "3.0 3.1".
    lines.push(isSpeech && isSpeaking ? `${lines.pop()}${line}` : line)
    isSpeaking = isSpeech
  }
  return lines
}

function describe(update: SessionUpdate): string | undefined {
  if (update.type === 'user_prompt') return update.promptId
  if (update.type === 'permission_request') return 'asked'
  if (update.type === 'permission_resolved') return update.optionId ?? update.outcome
  if (update.type === 'turn_complete') return update.stopReason
  // Neither kind is among the expected lines, so the comparison fails and its message shows the
  // whole update.
  if (update.type === 'turn_closed' || update.type === 'error') return JSON.stringify(update)
  if (update.type !== 'session_update') return undefined
  const { update: own } = update
  if (own.sessionUpdate === 'agent_message_chunk') return own.content.type === 'text' ? own.content.text : 'no text'
  if (own.sessionUpdate === 'tool_call') return own.sessionUpdate
  return own.sessionUpdate === 'tool_call_update' ? `${own.sessionUpdate} ${own.status}` : undefined
}
