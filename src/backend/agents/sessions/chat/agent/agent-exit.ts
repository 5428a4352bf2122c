import { waitWithTimeout } from '#common/async/cancellation.ts'
import { isOver } from '#common/session/state.ts'
import type { AgentExit, AgentProcess } from './agent-process.ts'
import { sweepPendingAttention } from '../questions/sweep.ts'
import { reviewCutOffTurn, runOnPromptChain } from '../queue/prompt-dispatch.ts'
import { setState } from '../state-changes.ts'
import { emitAgentOutput } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { abandonTurn } from '../turn/turns.ts'
import { within } from '../within.ts'
import { dropWorkOfAgent } from '../work/deferred-work.ts'

const lastWordsMs = 500
const resumeHint = 'Resume to start a new process from its saved history.'

/** Ends the session's hold on an agent that has ended by itself. Its conversation can go on with a new process. */
export function reportAgentExit(session: ChatSession, exit: AgentExit): void {
  // An Orbiter reports the exit to every back end that attaches.
  if (isOver(session.state) || session.lastError?.code === 'process_gone') return
  const { code, endedAt, replayed } = exit
  const at = replayed ? endedAt : Date.now()
  const message =
    session.orbiterPauseReason === 'record-too-large'
      ? `The agent wrote a message larger than Orvane can keep, so Orvane stopped it. ${resumeHint}`
      : `Agent process exited${code === null ? '' : ` (code ${code})`}. ${resumeHint}`
  session.lastError = { code: 'process_gone', message }
  session.lastErrorEmitted = true
  sweepPendingAttention(session, 'agent-exit')
  dropWorkOfAgent(session)
  abandonTurn(session, message, exit)
  emitAgentOutput(session, { type: 'error', message }, at)
  setState(session, 'errored', { at })
  session.transport.persistRecovery()
  void runOnPromptChain(session, () => reviewCutOffTurn(session))
}

/** Notices when an agent that runs as a child is gone, or no longer listens. */
export function watchAgentProcess(session: ChatSession, agent: AgentProcess): void {
  const { connection, limits } = session
  const closed = connection!.closed.catch(() => {})
  void Promise.race([agent.exited, closed]).then(async () => {
    // One follows the other; an agent that only closed its pipes is of no use any more.
    const exit = await within(limits.exitMs, 'exit of the agent', agent.exited).catch(() =>
      agent.end(0).then(() => agent.exited),
    )
    // The agent's last words may still be on their way. What it has started can hold its output open for good.
    await waitWithTimeout(closed, lastWordsMs)
    if (!session.stopRequested && session.connection === connection && session.ready) reportAgentExit(session, exit)
  })
}
