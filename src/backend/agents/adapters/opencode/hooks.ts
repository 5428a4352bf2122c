/*
 * Carries what happens inside OpenCode to the program as hook signals. `nativeHooks` hands the
 * source of a plugin to the relay as a file and returns the environment that makes OpenCode load
 * it. The plugin reports events through the relay's module, and `parseNativeHookPayload` receives
 * them: `signalOf` reads the names that OpenCode alone sends, and the shared conversion takes the
 * rest. Both ends must agree on event names and on input fields such as `agent_id`, `stopped` and
 * `source`, since the plugin is plain text that no type check reaches.
 */
import { retryKindOfStatus } from '#common/agents/retry-notice.ts'
import { finiteNumberOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { convertHookEvent, hookSignal } from '../hooks/convert-hook-event.ts'
import type { HookSignal, NativeHookEvent } from '../hooks/hook-event.ts'
import type { AgentHooks } from '../members/hooks.ts'
import { openCodeId } from './home.ts'
import { pluginEnv, retriesMark, retriesVariable } from './launch-config.ts'

/**
 * Counted in UTF-16 units, as `slice` does. It limits the one text shown with a permission
 * request, not the input of a question.
 */
const longestInput = 2000

/**
 * The source of a plugin that runs inside OpenCode. A sub-agent has a session of its own there; its events are reported
 * as those of the conversation that started it, with `agent_id`.
 */
const plugin = (relayUrl: string) => `import { reportHookEvent } from ${JSON.stringify(relayUrl)}

export const Orvane = async ({ directory }) => {
  if (process.env.${retriesMark}) for (const name of ['${retriesVariable}', '${retriesMark}']) delete process.env[name]
  const roots = new Map()
  // A turn that the person stopped ends with an error, and then again like any other. Before its answer has begun, only the
  // message has the error.
  const stopped = new Set()
  let current
  const report = (event, id, input = {}, more = {}) => {
    if (!id) return
    const root = roots.get(id)
    const hookInput = { ...input, ...(root && { agent_id: id }) }
    void reportHookEvent({ providerId: '${openCodeId}', event, sessionId: root ?? id, cwd: directory, hookInput, ...more })
  }
  // Nothing tells that the person went to another conversation, until they prompt it.
  const enter = (id, source) => {
    if (current !== id) report('session.entered', id, { source: current ? source : 'startup' })
    current = id
  }
  return {
    async event({ event: { type, properties } }) {
      const { info, sessionID, error, status } = properties ?? {}
      if ((error ?? info?.error)?.name === 'MessageAbortedError') stopped.add(sessionID)
      if (status?.type === 'busy') stopped.delete(sessionID)
      if (type === 'session.created' && info.parentID) roots.set(info.id, roots.get(info.parentID) ?? info.parentID)
      if (type === 'session.created' && !info.parentID) enter(info.id, 'clear')
      else if (/^(session\\.(created|idle|error)$|permission\\.|question\\.)/.test(type)) report(type, sessionID ?? info?.id, { ...properties, stopped: stopped.has(sessionID) })
    },
    async 'chat.message'({ sessionID }, { message, parts }) {
      if (roots.has(sessionID)) return
      stopped.delete(sessionID)
      enter(sessionID, 'resume')
      const prompt = parts.filter((part) => part.type === 'text' && !part.synthetic).map((part) => part.text).join('\\n')
      report('UserPromptSubmit', sessionID, { permission_mode: message.agent }, { prompt })
    },
    async 'tool.execute.before'({ sessionID, tool, callID }) {
      report('PreToolUse', sessionID, { tool_use_id: callID }, { toolName: tool })
    },
    async 'tool.execute.after'({ sessionID, tool, callID }) {
      report('PostToolUse', sessionID, { tool_use_id: callID }, { toolName: tool })
    },
  }
}
`

export const hooks: AgentHooks = {
  nativeHooks({ relay, program }) {
    // `pluginEnv` throws when the person's own `OPENCODE_CONFIG_CONTENT` can't be parsed, and then
    // no hooks are set up.
    return { env: pluginEnv(program.env, relay.stageFile('orvane.js', plugin(relay.moduleUrl))) }
  },
  firstHookWithFirstPrompt: true,
  parseNativeHookPayload(sent) {
    // The plugin sets `agent_id` only for a session whose root it knows, so its presence is what
    // marks an event as a sub-agent's.
    const event = { ...sent, agentId: textOf(sent.hookInput.agent_id) }
    const signal = event.sessionId && signalOf(event)
    // `UserPromptSubmit`, `PreToolUse` and `PostToolUse` get no signal from `signalOf` and are
    // converted here, as is an OpenCode event that lacks its request's id.
    return signal ? hookSignal(event, signal) : convertHookEvent(event)
  },
}

/** Reads the events that only OpenCode sends; undefined for those that it has in common with other programs. */
function signalOf({ event, hookInput: input, agentId }: NativeHookEvent): HookSignal | undefined {
  // The specific names come first, because an answer may have an `id` of its own beside that of
  // its request: `{ id: 'a', requestID: 'b' }` gives `b`.
  const requestId = textOf(input.requestID) ?? textOf(input.permissionID) ?? textOf(input.id)
  switch (event) {
    // The plugin makes this event up. Its source is `startup` for the first conversation, later
    // `clear` for a new one and `resume` for one that is prompted again.
    case 'session.entered':
      return { type: 'session_start', source: textOf(input.source) }
    // The plugin sends this only for sessions with a parent; one without goes through `enter`
    // instead. So it can be read as the start of a sub-agent.
    case 'session.created':
      return { type: 'subagent_start', agentType: textOf(recordOf(input.info)?.agent) }
    case 'session.idle':
      // A sub-agent that falls idle must not end the turn of the conversation that started it.
      if (agentId) return { type: 'subagent_stop' }
      // `stopped` stays set from the abort until the session is busy or prompted again, so the
      // idle event that follows an abort still counts as cancelled.
      return { type: 'idle', ...(input.stopped === true && { cancelled: true }) }
    case 'session.error':
      // The failure of a sub-agent isn't noted as a failure of the conversation's turn.
      return agentId ? undefined : failureOf(recordOf(input.error) ?? {})
    case 'permission.asked':
    case 'permission.updated': {
      const request = readPermissionRequest(input)
      return request && { type: 'permission_request', ...request, endsOnlyByRequest: true }
    }
    case 'question.asked':
      if (!requestId) return undefined
      return {
        type: 'agent_question',
        requestId,
        questions: questionsIn(input),
        originalToolInput: input,
        answerVia: 'terminal',
      }
    // A rejected question is settled as much as an answered one, so all three close the open
    // prompt.
    case 'permission.replied':
    case 'question.replied':
    case 'question.rejected':
      return requestId ? { type: 'prompt_resolved', requestId } : undefined
    default:
      return undefined
  }
}

function failureOf({ name, data }: JsonRecord): HookSignal {
  if (name === 'MessageAbortedError') return { type: 'turn_interrupted' }
  const status = finiteNumberOf(recordOf(data)?.statusCode)
  // The kind that belongs to the HTTP status wins, then the error's name. The message falls back
  // to this code, so that a failure has some text in any case.
  const hostCode = retryKindOfStatus(status ?? 0) ?? textOf(name) ?? 'unknown'
  return { type: 'turn_failure_noted', failure: { hostCode, message: textOf(recordOf(data)?.message) ?? hostCode } }
}

/**
 * A missing text becomes an empty string instead of dropping the entry, so questions and options
 * keep their number and order.
 */
const questionsIn = ({ questions }: JsonRecord) =>
  recordsOf(questions).map(({ question, header, options, multiple }) => ({
    question: textOf(question) ?? '',
    header: textOf(header),
    options: recordsOf(options).map(({ label, description }) => ({
      label: textOf(label) ?? '',
      description: textOf(description) ?? '',
    })),
    multiSelect: multiple === true,
  }))

function readPermissionRequest(request: JsonRecord) {
  const requestId = textOf(request.id)
  if (!requestId) return undefined
  const toolName = textOf(request.permission) ?? textOf(request.type) ?? 'permission'
  const { command, filepath, filePath, path } = recordOf(request.metadata) ?? {}
  // Takes a list or a single pattern: `['git *', 'npm *']` becomes `git *, npm *`, and a lone `git
  // *` stays as it is. With neither, the result is empty and is passed over below.
  const patterns = [request.patterns ?? request.pattern].flat().filter(textOf).join(', ')
  // In order of preference: the first entry with a text is the only one shown. Patterns and title
  // come last, for requests whose metadata names neither a command nor a file.
  const items: [string, unknown][] = [
    ['command', command],
    ['file_path', [filepath, filePath, path].find(textOf)],
    ['command', patterns],
    ['command', request.title],
  ]
  const [name, text] = items.find(([, value]) => textOf(value)) ?? []
  // The cast holds because `find` stopped at a value that `textOf` accepts. Without such a value
  // the request still goes out, with an empty input.
  return { requestId, toolName, toolInput: name ? { [name]: (text as string).slice(0, longestInput) } : {} }
}
