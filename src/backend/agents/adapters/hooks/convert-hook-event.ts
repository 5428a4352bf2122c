/*
 * Turns a parsed hook event into the signal that services act on. `signalOf` picks the signal by
 * the event's name, and `hookSignal` adds the facts about the conversation and process. Programs
 * that report model calls go through `mapInvocationHookEvent` first, which renames or reduces
 * their events and then takes the same path.
 */
import { randomUUID } from 'node:crypto'
import { parsePermissionSuggestions } from '#common/agents/permission-suggestions.ts'
import { recordOf, recordsOf, textOf } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { withoutPasteMarks } from '#common/prompts/paste-marks.ts'
import { mentionsSpentPlan } from '../shared/stated-failure.ts'
import { readBackgroundCensus } from './background-census.ts'
import type {
  HookEventFacts,
  HookQuestion,
  HookSignal,
  NativeHookEvent,
  TerminalHookSignal,
  TurnFailure,
} from './hook-event.ts'

export const maxHookPromptLength = 100_000

/** Reads the events that most programs have in common, under the names that they share. Null without a conversation. */
export function convertHookEvent(event: NativeHookEvent): TerminalHookSignal | null {
  // A session id that was not sent is an empty text, so it ends here as null.
  return event.sessionId ? hookSignal(event, signalOf(event)) : null
}

/** Joins a signal with what its event tells of the program. */
export function hookSignal(event: NativeHookEvent, signal: HookSignal): TerminalHookSignal {
  const { sessionId, cwd, pid, agentId, origin, delivery, hookInput } = event
  const facts: HookEventFacts = {
    sessionId,
    cwd,
    pid,
    agentId: agentId || undefined,
    transcriptPath: textOf(hookInput.transcript_path),
    permissionMode: textOf(hookInput.permission_mode),
    origin,
    delivery,
  }
  // Members without a value are left out altogether. The signal is spread last, so its members
  // would win over facts of the same name.
  return withoutUndefined({ ...facts, ...signal }) as TerminalHookSignal
}

/** Reads the events of programs that report each call of the model, and no prompt. */
export function mapInvocationHookEvent(original: NativeHookEvent): TerminalHookSignal | null {
  const { lastUserInput, invocationNum } = original.hookInput
  const prompt = textOf(lastUserInput)
  // This holds for each event, not just for `PreInvocation`: a `Stop` without the user's input
  // gives null too.
  if (!prompt) return null
  // Without its model, a `SessionStart` that is passed on reports none.
  const event = { ...original, model: undefined }
  if (event.event === 'PreInvocation') {
    // A missing number counts as the first call. So 0 or nothing submits the prompt, while 2 only
    // shows that the turn goes on and doesn't submit the same prompt again.
    const isFirst = typeof invocationNum !== 'number' || invocationNum === 0
    if (isFirst) return convertHookEvent({ ...event, event: 'UserPromptSubmit', prompt })
    return hookSignal(event, { type: 'activity' })
  }
  // Other events, `PostToolUse` among them, are reduced to a heartbeat, even where `signalOf`
  // knows them.
  const isShared = ['SessionStart', 'PreToolUse', 'Stop'].includes(event.event)
  return isShared ? convertHookEvent(event) : hookSignal(event, { type: 'heartbeat' })
}

function signalOf(event: NativeHookEvent): HookSignal {
  const { hookInput: input, toolName } = event
  const toolUseId = textOf(input.tool_use_id)
  // Both phases carry the same `tool_use_id`, if the program sent one, by which the end of a call
  // can be matched to its beginning.
  const toolUse = (phase: 'began' | 'ended') => ({ phase, id: toolUseId, input: input.tool_input })
  switch (event.event) {
    case 'SessionStart':
      return { type: 'session_start', source: event.source, model: event.model }
    case 'SessionEnd':
      return { type: 'session_end', reason: event.reason }
    case 'UserPromptSubmit':
      // Claude Code tells itself what has ended in the background, and goes on. A person has sent nothing.
      if (event.prompt?.startsWith('<task-notification>')) return { type: 'activity' }
      // The marks are removed before the cut, so the limit applies to the text that is left.
      return { type: 'prompt_submitted', prompt: withoutPasteMarks(event.prompt ?? '').slice(0, maxHookPromptLength) }
    case 'PreToolUse':
      return { type: 'activity', toolName, toolUse: toolUse('began') }
    case 'PostToolUse':
    case 'PostToolUseFailure':
      // An interrupt inside a sub-agent is only activity, since the main agent's turn may go on.
      if (input.is_interrupt === true && !event.agentId) return { type: 'turn_interrupted' }
      return { type: 'activity', toolName, toolUse: toolUse('ended') }
    case 'PermissionRequest':
      return requestOf(event)
    case 'PermissionDenied':
      return { type: 'permission_denied', toolName, toolUseId }
    case 'Stop': {
      // The signal's type allows only `true` here, so false becomes undefined and is then dropped.
      const cancelled = event.reason === 'interrupted' || event.reason === 'cancelled' || undefined
      return { type: 'idle', cancelled, background: readBackgroundCensus(event, input) }
    }
    case 'StopFailure':
      // The failure of a sub-agent doesn't end its parent's turn.
      if (event.agentId) return { type: 'subagent_stop' }
      return { type: 'idle', failure: failureOf(event), background: readBackgroundCensus(event, input) }
    case 'Interrupt':
      return { type: 'turn_interrupted' }
    case 'SubagentStart':
      return { type: 'subagent_start', agentType: event.agentType }
    case 'SubagentStop':
      return { type: 'subagent_stop', background: readBackgroundCensus(event, input) }
    case 'TeammateIdle':
      return { type: 'teammate_idle', teammateName: textOf(input.teammate_name) }
    default:
      // Events with unknown names still prove that the program is alive.
      return { type: 'heartbeat' }
  }
}

function requestOf({ delivery, hookInput: input, toolName = 'unknown' }: NativeHookEvent): HookSignal {
  // A request that is sent again after a restart of the back end keeps its id.
  const requestId = delivery?.id ?? randomUUID()
  const toolInput = input.tool_input ?? input.toolInput ?? {}
  // If no question can be read, the list is empty and the call becomes an ordinary permission
  // request, so it still reaches someone who can answer it.
  const questions = toolName === 'AskUserQuestion' ? readQuestions(toolInput) : []
  if (questions.length > 0) {
    return { type: 'agent_question', requestId, questions, originalToolInput: toolInput, answerVia: 'permission' }
  }
  const suggestions = parsePermissionSuggestions(input.permission_suggestions)
  return {
    type: 'permission_request',
    requestId,
    toolName,
    toolInput,
    toolUseId: textOf(input.tool_use_id),
    permissionSuggestions: suggestions.length > 0 ? suggestions : undefined,
  }
}

/**
 * A question without text is dropped, and so is an option without a label. A question whose
 * options all fall away stays, with an empty list.
 */
function readQuestions(toolInput: unknown): HookQuestion[] {
  return recordsOf(recordOf(toolInput)?.questions).flatMap((asked) => {
    const [question, header] = [textOf(asked.question), textOf(asked.header)]
    const options = recordsOf(asked.options).flatMap((option) => {
      const label = textOf(option.label)
      return label ? { label, description: textOf(option.description) ?? '' } : []
    })
    return question ? { question, ...(header && { header }), options, multiSelect: asked.multiSelect === true } : []
  })
}

/**
 * The message falls back from the assistant's last words to the error's details, then to its kind.
 * A `rate_limit` whose message says that the plan is spent becomes `session_limit`, while "Too
 * many requests" stays `rate_limit`. The program's own word is kept in `data.errorKind` either
 * way.
 */
function failureOf({ hookInput: input }: NativeHookEvent): TurnFailure {
  const errorKind = textOf(input.error) ?? 'unknown'
  const message = textOf(input.last_assistant_message) ?? textOf(input.error_details) ?? errorKind
  const isPlanSpent = errorKind === 'rate_limit' && mentionsSpentPlan(message)
  return { hostCode: isPlanSpent ? 'session_limit' : errorKind, message, data: { errorKind } }
}
