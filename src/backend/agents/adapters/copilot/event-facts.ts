/*
 * Picks facts out of the program's events, which come as single records, as live messages to a
 * chat or as the log of a whole session. The functions for single records keep no state and share
 * `partsOf`, or the same tolerant readers, so an unexpected shape gives null or an empty list
 * instead of an exception. Only `readTurnFailure` opens a file; it goes through the log from its
 * end, because just the last turn matters.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, parseJson, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { SubagentLinkSignal } from '#backend/agents/sessions/acp/session-announcement.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { HostBeat } from '../members/chat.ts'
import type { ExternalTranscripts, FeedObservation, LastTurn } from '../members/transcripts.ts'
import { scanLinesBackwards } from '../shared/reverse-lines.ts'
import { isSafeId } from '../shared/stored-files.ts'
import { usageOfWholeInput } from '../shared/token-usage.ts'
import { eventsPath, modeIdOf } from './home.ts'

/** What the program's events tell beside the conversation. */

const longestReason = 500

/**
 * Missing parts become empty records, so callers can read fields without checks. `at` is in
 * milliseconds since the epoch; a missing or unreadable timestamp parses to NaN and ends as
 * undefined.
 */
function partsOf(record: unknown): { event: JsonRecord; data: JsonRecord; at: number | undefined } {
  const event = recordOf(record) ?? {}
  return { event, data: recordOf(event.data) ?? {}, at: finiteNumberOf(Date.parse(textOf(event.timestamp) ?? '')) }
}

/** Orvane's modes for those that the person picks inside the program. */
const pickedModes: Partial<Record<string, string>> = {
  plan: modeIdOf('plan'),
  interactive: modeIdOf('agent'),
  autopilot: modeIdOf('autopilot'),
}

export function observationOf(record: unknown): FeedObservation | null {
  const type = recordOf(record)?.type
  if (type !== 'session.start' && type !== 'session.model_change' && type !== 'session.mode_changed') return null
  const { data, at } = partsOf(record)
  if (type === 'session.mode_changed') {
    // `interactive` becomes the id that ends in `#agent`. A mode outside the table gives null, so
    // no observation without a mode id gets out.
    const modeId = pickedModes[textOf(data.newMode) ?? '']
    return modeId ? withoutUndefined({ modeId, settingsObservedAt: at }) : null
  }
  const modelId = textOf(type === 'session.start' ? data.selectedModel : data.newModel)
  const effortId = textOf(data.reasoningEffort)
  // One of the two is enough: a change of the effort alone is an observation without `modelId`.
  return modelId || effortId ? withoutUndefined({ modelId, effortId, settingsObservedAt: at }) : null
}

export function turnFactsOf(record: unknown): TurnFacts | null {
  const { event, data } = partsOf(record)
  // A compaction that failed gives no fact, since the context wasn't replaced.
  if (event.type === 'session.compaction_complete' && data.success === true) {
    return { compaction: withoutUndefined({ contextBefore: finiteNumberOf(data.preCompactionTokens) }) }
  }
  const usage = event.type === 'session.usage_record' ? recordOf(data.usage) : undefined
  const [id, model] = [textOf(event.id), textOf(usage?.model)]
  // The id identifies the request in the result, so usage without one is dropped.
  if (!usage || !id) return null
  const tokens = usageOfWholeInput({
    input: usage.inputTokens,
    output: usage.outputTokens,
    cacheRead: usage.cacheReadTokens,
    cacheWrite: usage.cacheWriteTokens,
    thought: usage.reasoningTokens,
  })
  // An event with an `agentId` belongs to a subagent. Its tokens still count, but its model must
  // not pass for that of the conversation.
  const isMain = event.agentId === undefined
  return { request: { id, ...tokens }, ...(model && isMain && { model: { id: model, declared: 'response' } }) }
}

/**
 * An edit without a readable path yields an empty array, which `flatMap` drops.
 */
export const touchedPathsOf = (record: unknown) =>
  recordsOf(recordOf(recordOf(record)?.data)?.fileEdits).flatMap(({ path }) => textOf(path) ?? [])

/**
 * Returns the position in the log together with the failure of the last turn, if it has one. A
 * missing log gives the untouched start value with `lastStep` -1, an empty one gives 0, and a
 * rejected id or another read error gives null.
 */
export const readTurnFailure: NonNullable<ExternalTranscripts['readTurnFailure']> = async ({
  sessionId,
  env,
  positionOnly,
}) => {
  if (!isSafeId(sessionId)) return null
  const turn: LastTurn = { lastStep: -1, failure: null, failureAt: null }
  try {
    await using file = await openOutsideFile(eventsPath(sessionId, env))
    // The size in bytes serves as the position, as it grows with each appended event. The scan
    // starts from the same number, so lines written meanwhile don't mix into the result.
    turn.lastStep = (await file.stat()).size
    if (positionOnly) return turn
    await scanLinesBackwards(file, turn.lastStep, (line) => {
      // A cheap test on the raw text spares parsing most lines of a long log. The words may also
      // occur inside another event's text, so the type is checked again after parsing.
      if (!line.includes('"assistant.turn_start"') && !line.includes('"session.error"')) return false
      const { event, data, at } = partsOf(parseJson(line))
      const failure = event.type === 'session.error' && textOf(data.message)?.trim()
      if (failure) Object.assign(turn, { failure, failureAt: at ?? null, data: detailsOf(data) })
      // True ends the scan. Reading backwards, a turn start that comes before any error means that
      // older errors belong to earlier turns. An error without a message doesn't end it.
      return Boolean(failure) || event.type === 'assistant.turn_start'
    })
    return turn
  } catch (err) {
    return isMissing(err) ? turn : null
  }
}

const detailsOf = ({ errorType, errorCode, statusCode }: JsonRecord) =>
  withoutUndefined({
    copilotErrorType: textOf(errorType),
    copilotErrorCode: textOf(errorCode),
    statusCode: finiteNumberOf(statusCode),
  })

/** The method by which a chat gets the events that it subscribes to in `initialize`. */
export const eventMethod = 'github.com/copilot/sessionEvent'
/**
 * `signalOf` lives on the three `subagent` events; the other names yield no signal there.
 */
export const eventSubscription = {
  'github.com/copilot': {
    events: [
      'subagent.started',
      'subagent.completed',
      'subagent.failed',
      'assistant.message_delta',
      'assistant.reasoning_delta',
      'session.info',
    ],
  },
}

/**
 * Gives one beat or none: without an `agentId`, or for an event that `signalOf` doesn't know, the
 * list is empty.
 */
export function readChildAgentEvent(message: unknown): HostBeat[] {
  const { event, data } = partsOf(message)
  const agentId = textOf(event.agentId)
  const signal = agentId && signalOf(event.type, agentId, data)
  return signal ? [{ type: 'subagent-link', sessionId: isText(event.sessionId) ? event.sessionId : '', signal }] : []
}

function signalOf(type: unknown, agentId: string, data: JsonRecord): SubagentLinkSignal | undefined {
  const toolCallId = textOf(data.toolCallId)
  // A start must name its tool call, which links the agent to the place where it was launched. An
  // end needs only the agent's id.
  if (type === 'subagent.started') return toolCallId ? { kind: 'agent-started', agentId, toolCallId } : undefined
  if (type === 'subagent.completed') return { kind: 'agent-ended', agentId, end: 'completed' }
  // Cut to 500 characters after trimming; a reason that is blank is left out of the signal
  // altogether.
  const reason = textOf(data.error)?.trim().slice(0, longestReason)
  return type === 'subagent.failed'
    ? { kind: 'agent-ended', agentId, end: 'failed', ...(reason && { reason }) }
    : undefined
}
