import { methods, type PromptResponse } from '@agentclientprotocol/sdk/unstable'
import type { DurableOrbiterRpc } from '#backend/terminals/orbiter-link/durable-rpc.ts'
import { toRpcId } from '#backend/terminals/orbiter-link/rpc-lines.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { followToEnd, reviewCutOffTurn, runOnPromptChain } from '../queue/prompt-dispatch.ts'
import type { InFlightPrompt } from '../queue/queued-prompt.ts'
import { scheduleRestored } from '../queue/restored-queue.ts'
import { resumeOrbiterSteering } from '../queue/steering.ts'
import type { ChatLaunchOptions } from '../session-launch.ts'
import type { ChatSession } from '../state.ts'
import { publishState } from '../stream.ts'
import type { OrbiterLink } from './orbiter-hosting.ts'
import { readRecoverySnapshot, restoredTurn } from './recovery-snapshot.ts'

/** The agent has worked on alone. What it said meanwhile comes with the replay, after what waits for it was restored. */
export async function resumeRunningAgent(session: ChatSession, { ledger, attach }: OrbiterLink): Promise<void> {
  session.holdsRecoveryWrites = false
  session.ready = true
  if (session.unreviewedTurn) void runOnPromptChain(session, () => reviewCutOffTurn(session))
  const turn = session.inFlightPrompt
  if (turn) {
    const answer = recoverTurnAnswer(session, ledger, turn)
    const { rpcId } = turn
    if (rpcId !== undefined) turn.isUndelivered = () => !ledger.hasReachedAgent(toRpcId(rpcId))
    void runOnPromptChain(session, () => followToEnd(session, turn, answer))
  }
  scheduleRestored(session)
  resumeOrbiterSteering(session)
  const { requestPermission } = methods.client.session
  const asked = [requestPermission, methods.client.elicitation.create, ...Object.keys(session.acpExtensions.requests)]
  ledger.restoreOpenRequests(asked)
  await attach()
  session.readyGate.open()
  publishState(session)
}

/** Whoever ends an agent on purpose looks then, and closes its turn. */
const reviewMarks: ReadonlySet<SessionUpdate['type']> = new Set([
  'turn_complete',
  'turn_closed',
  'error',
  'prompts_held',
])

/**
 * The last agent may have been gone before anybody could look what it had read, as when the machine was switched off. Call
 * it before another agent is started.
 */
export async function reviewLostTurn(session: ChatSession, { resumeHandle, resumeMode }: ChatLaunchOptions) {
  const { id, initializedAdapter: adapter, persistedUpdates, services } = session
  const turn = readRecoverySnapshot(services.orbiters?.getExisting(id)?.recovery.state)?.turn
  const lastId = turn?.steered?.at(-1)?.promptId
  if (!turn || !lastId || !adapter.readTurnPrompts || resumeHandle === undefined || resumeMode === 'fork') return
  const last = persistedUpdates.findLast(
    ({ update }) => reviewMarks.has(update.type) || (update.type === 'user_prompt' && update.promptId === lastId),
  )
  if (last?.update.type !== 'user_prompt') return
  session.acpSessionId = resumeHandle
  session.unreviewedTurn = Object.assign(restoredTurn(turn), { hasAgentEnded: true } as const)
  await reviewCutOffTurn(session)
}

function recoverTurnAnswer(
  { orbiterBinding }: ChatSession,
  ledger: DurableOrbiterRpc,
  { rpcId }: InFlightPrompt,
): Promise<PromptResponse> {
  const { sessionId, incarnationId } = orbiterBinding!.scope
  const id = rpcId === undefined ? undefined : toRpcId(rpcId)
  // Only what was answered leaves the ledger.
  if (!id || !orbiterBinding!.db.getOrbiterLedgerEntry(sessionId, incarnationId, 'tx', id)) {
    return Promise.resolve({ stopReason: 'end_turn' })
  }
  return ledger.waitForRecoveredRequest(id) as Promise<PromptResponse>
}
