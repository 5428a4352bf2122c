/*
 * Puts a session back to work around an agent that kept running while no back end was attached.
 * Turns and queued prompts from before are lined up first, then open requests are restored from
 * the ledger, and the link is attached after that. The answer of an interrupted turn comes from
 * the ledger too, or is made up as a plain end when no entry waits for it.
 */
import { methods, type PromptResponse } from '@agentclientprotocol/sdk/unstable'
import type { DurableOrbiterRpc } from '#backend/terminals/orbiter-link/durable-rpc.ts'
import { toRpcId } from '#backend/terminals/orbiter-link/rpc-lines.ts'
import { followToEnd, reviewCutOffTurn, runOnPromptChain } from '../queue/prompt-dispatch.ts'
import type { InFlightPrompt } from '../queue/queued-prompt.ts'
import { scheduleRestored } from '../queue/restored-queue.ts'
import { resumeOrbiterSteering } from '../queue/steering.ts'
import type { ChatSession } from '../state.ts'
import { publishState } from '../stream.ts'
import type { OrbiterLink } from './orbiter-hosting.ts'

/**
 * Takes up an agent that has worked on alone. First, what waits for it is restored; what it said meanwhile comes with
 * the replay.
 */
export async function resumeRunningAgent(session: ChatSession, { ledger, attach }: OrbiterLink): Promise<void> {
  session.holdsRecoveryWrites = false
  session.ready = true
  // Put on the chain before the turn in flight below, so that the older turn is handed over first.
  if (session.unreviewedTurn) void runOnPromptChain(session, () => reviewCutOffTurn(session))
  const turn = session.inFlightPrompt
  if (turn) {
    const answer = recoverTurnAnswer(session, ledger, turn)
    const { rpcId } = turn
    // The id is copied to a constant, so this check keeps asking about the same request even if
    // `turn.rpcId` changes later.
    if (rpcId !== undefined) turn.isUndelivered = () => !ledger.hasReachedAgent(toRpcId(rpcId))
    void runOnPromptChain(session, () => followToEnd(session, turn, answer))
  }
  scheduleRestored(session)
  resumeOrbiterSteering(session)
  const { requestPermission } = methods.client.session
  const asked = [requestPermission, methods.client.elicitation.create, ...Object.keys(session.acpExtensions.requests)]
  ledger.restoreOpenRequests(asked)
  await attach()
  // Reached after `attach` has resolved; if it rejects, the gate isn't opened here and no state is
  // published.
  session.readyGate.open()
  publishState(session)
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
    // The real stop reason can't be had from the ledger any more, so the turn counts as ended
    // normally. The same goes for a turn that never got a request id.
    return Promise.resolve({ stopReason: 'end_turn' })
  }
  return ledger.waitForRecoveredRequest(id) as Promise<PromptResponse>
}
