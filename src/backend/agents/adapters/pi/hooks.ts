/*
 * Puts an extension into Pi that relays its events, and turns what arrives into hook signals. The
 * extension runs in Pi's process and packs a few details of each event under `hook_payload.event`;
 * the parser reads them from the same place, so the two must change together. Signals are derived
 * from one event at a time, without state on this side.
 */
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { hookSignal, maxHookPromptLength } from '../hooks/convert-hook-event.ts'
import type { HookSignal, NativeHookEvent } from '../hooks/hook-event.ts'
import type { AgentHooks } from '../members/hooks.ts'
import { piId } from './home.ts'

/**
 * The list is written into the extension's source, which adds one listener for each name.
 * `agent_start` and `tool_result` have no case in `signalOf` and arrive as heartbeats.
 */
const reportedEvents = [
  'session_start',
  'session_shutdown',
  'before_agent_start',
  'agent_start',
  'tool_call',
  'tool_result',
  'agent_settled',
  'ui_prompt_start',
  'ui_prompt_end',
]

/** The source of an extension that runs inside Pi, which loads it anew for every conversation and at each reload. */
const extension = (relayUrl: string) => `import { reportHookEvent, takePrompts } from ${JSON.stringify(relayUrl)}

const shared = (globalThis[Symbol.for('orvane.pi')] ??= {})

export default (pi) => {
  shared.pi = pi
  // Pi tries again by itself, so only the last answer before it settles counts.
  let failure
  pi.on('message_end', ({ message }) => {
    if (message?.role === 'assistant') failure = message.stopReason === 'error' ? message.errorMessage : undefined
  })
  for (const event of ${JSON.stringify(reportedEvents)}) {
    pi.on(event, async ({ reason, messageType, prompt, toolName, aborted, kind, title }, context) => {
      const details = { reason, messageType, prompt, toolName, aborted, kind, title, failure }
      if (event === 'agent_settled') failure = undefined
      const sent = reportHookEvent({
        providerId: '${piId}',
        event,
        sessionId: context.sessionManager.getSessionId(),
        cwd: context.cwd,
        hookInput: { hook_payload: { event: details } },
      })
      if (event === 'session_start' && !shared.takesPrompts) {
        shared.takesPrompts = true
        takePrompts(enter)
      }
      // Pi waits for its extensions. Only its last event has to be out before it goes on.
      if (event === 'session_shutdown') await sent
    })
  }
}

async function enter({ text, asUser }) {
  try {
    if (asUser) shared.pi.sendUserMessage(text, { deliverAs: 'followUp' })
    else shared.pi.sendMessage({ customType: 'orvane', content: text, display: true }, { deliverAs: 'followUp', triggerTurn: true })
    return true
  } catch {
    return false
  }
}
`

export const hooks: AgentHooks = {
  // The extension keeps its shared state on `globalThis`, because a reload evaluates its source
  // anew in the same process. `takesPrompts` thus keeps `takePrompts` from being called twice,
  // while `shared.pi` is replaced at each load, so that `enter` talks to the latest one.
  nativeHooks: ({ relay }) => ({ args: ['--extension', relay.stageFile('orvane.js', extension(relay.moduleUrl))] }),
  parseNativeHookPayload(event) {
    const details = recordOf(recordOf(event.hookInput.hook_payload)?.event) ?? {}
    return event.sessionId ? hookSignal(event, signalOf(event, details)) : null
  },
}

function signalOf(event: NativeHookEvent, details: JsonRecord): HookSignal {
  // Pi shows one dialog at a time.
  const requestId = `pi-dialog:${event.sessionId}`
  // Other programs call a new conversation in the same process a cleared one.
  const reason = details.reason === 'new' ? 'clear' : textOf(details.reason)
  // A reload ends and starts the extension but not the conversation, so both of its events count
  // as heartbeats only.
  switch (event.event) {
    case 'session_start':
      return reason === 'reload' ? { type: 'heartbeat' } : { type: 'session_start', source: reason }
    case 'session_shutdown':
      return reason === 'reload' ? { type: 'heartbeat' } : { type: 'session_end', reason }
    case 'before_agent_start': {
      const prompt = textOf(details.prompt) ?? event.prompt
      // Without a message type, the presence of a text decides. A message of another type, such as
      // `custom`, is activity even if it has a text.
      const isPrompt = details.messageType === 'user' || (details.messageType === undefined && prompt !== undefined)
      if (!isPrompt) return { type: 'activity' }
      return { type: 'prompt_submitted', prompt: (prompt ?? '').slice(0, maxHookPromptLength) }
    }
    case 'tool_call':
      return { type: 'activity', toolName: event.toolName ?? textOf(details.toolName) }
    case 'agent_settled': {
      // This comes before the failure, so an interrupted turn never reports one.
      if (details.aborted === true) return { type: 'turn_interrupted' }
      const message = textOf(details.failure)
      return { type: 'idle', ...(message && { failure: { hostCode: 'unknown', message } }) }
    }
    case 'ui_prompt_start': {
      const toolInput = textOf(details.title) ? { description: details.title } : {}
      const toolName = textOf(details.kind) ?? 'dialog'
      return { type: 'permission_request', requestId, toolName, toolInput, endsOnlyByRequest: true }
    }
    case 'ui_prompt_end':
      return { type: 'prompt_resolved', requestId }
    default:
      return { type: 'heartbeat' }
  }
}
