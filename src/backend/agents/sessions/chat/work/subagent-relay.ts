/*
 * Finds the address for a queued sub-agent message and carries out stops, with the adapter's
 * `subagentRelay` choosing the road for each. A message waits for the session's gates, then for a
 * lookup with a time limit, and ends with either an address on its entry or its removal from the
 * queue. A stop first tries to cancel a linked child session and turns to the adapter's road only
 * when there is none.
 */
import { isRecord, textOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { dropEntry, isWaiting } from '../queue/prompt-queue.ts'
import type { QueuedPromptEntry } from '../queue/queued-prompt.ts'
import { customRequestSender, maybeHandOverParkedQueue } from '../queue/steering.ts'
import type { ChatSession } from '../state.ts'
import { publishState, runEffect } from '../stream.ts'
import { within } from '../within.ts'

/** Passes messages of the user to a sub-agent, and stops it. */

const addressMethod = '_orvane/subagent/address'
const stopMethod = '_orvane/subagent/stop'

export class SubagentRelayError extends CodedError {
  override name = 'SubagentRelayError'

  constructor(agentName: string) {
    const message = `${agentName} has no way to stop a sub-agent. Stop the whole turn instead.`
    super('subagent_stop_unsupported', message, { kind: 'conflict' })
  }
}

/** Finds out how to reach the sub-agent that a queued message is for, or drops the message when nobody is there. */
export async function resolveRelay(session: ChatSession, entry: QueuedPromptEntry): Promise<void> {
  const { limits, logger, id: sessionId } = session
  try {
    await session.readyGate.passed
    await session.orbiterSteeringRecovery?.passed
  } catch {
    // The next launch takes the queue over.
    return
  }
  const { promptId, origin, relay } = entry
  // The entry may have left the queue while the gates were closed.
  if (!isWaiting(session, entry) || origin?.kind !== 'subagent' || !relay) return
  let address: string | undefined
  try {
    const lookup = lookupSubagentAddress(session, origin.toolCallId)
    address = await within(limits.subagentAddressMs, 'subagent address', lookup)
  } catch (error) {
    // A failure or a timeout leaves `address` undefined, so the entry is dropped below just as
    // when nobody is there.
    logger.warn('subagent relay: address lookup failed', { sessionId, promptId, error })
  }
  // Checked again because the lookup took time: an entry that no longer waits must be neither
  // addressed nor dropped here.
  if (!isWaiting(session, entry)) return
  if (address) relay.address = address
  else {
    // An entry that asks for a stop is dropped without this notice, which is for the text of
    // messages.
    if (origin.action === 'message') {
      runEffect(session, () => session.callbacks.onSubagentMessageLost(sessionId, entry.text))
    }
    dropEntry(session, entry, 'subagent-gone')
  }
  publishState(session)
  maybeHandOverParkedQueue(session)
}

async function lookupSubagentAddress(session: ChatSession, toolCallId: string): Promise<string | undefined> {
  const { initializedAdapter: adapter, acpSessionId: sessionId, subagentLinks } = session
  switch (adapter.subagentRelay?.resolve) {
    case 'bridge-background': {
      const answer = await customRequestSender(session)?.(addressMethod, { sessionId, toolCallId })
      // Anything but an explicit `backgrounded: true` yields no address, and so does a session
      // without a sender.
      return isRecord(answer) && answer.backgrounded === true ? textOf(answer.agentId) : undefined
    }
    case 'thread-path':
      return subagentLinks.relayAddressOf(toolCallId)
    default:
      return undefined
  }
}

/** Stops a sub-agent: by itself, through the agent, or by `sendStopMessage`, which asks the agent in a prompt. */
export async function runSubagentStop(
  session: ChatSession,
  toolCallId: string,
  sendStopMessage: () => void,
): Promise<{ outcome: 'requested' | 'stopped' | 'not-running' }> {
  const { connection, acpSessionId: sessionId, initializedAdapter: adapter, pendingPrompts } = session
  // Cancelling brings no answer about the result, hence `requested` and not `stopped`.
  const child = session.subagentLinks.cancellableChild(toolCallId)
  if (child !== undefined && connection) {
    await connection.cancel({ sessionId: child })
    return { outcome: 'requested' }
  }
  switch (adapter.subagentRelay?.stop) {
    case 'bridge': {
      const send = customRequestSender(session)
      // `!== false` also catches a missing connection, for which the optional chain gives
      // undefined.
      if (!send || sessionId === undefined || connection?.signal.aborted !== false) return { outcome: 'not-running' }
      const answer = await send(stopMethod, { sessionId, toolCallId })
      return { outcome: isRecord(answer) && answer.stopped === true ? 'stopped' : 'not-running' }
    }
    case 'parent': {
      // While one stop for this tool call is still pending, another click must not queue a second
      // prompt.
      const isAsked = pendingPrompts.some(
        ({ status, origin }) =>
          status === 'pending' &&
          origin?.kind === 'subagent' &&
          origin.action === 'stop' &&
          origin.toolCallId === toolCallId,
      )
      if (!isAsked) sendStopMessage()
      return { outcome: 'requested' }
    }
    default:
      throw new SubagentRelayError(adapter.name)
  }
}
