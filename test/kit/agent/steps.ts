/*
 * Plays scripted steps for one turn, in order, and tells the client about them. `follow` picks an
 * action by the step's `do`; the actions change files, run commands or question the client, and
 * the updates they build go out through `send`, which also keeps them in the conversation. Steps
 * pass results on through `turn.answer`, which a later `say` or `think` puts in place of
 * `{answer}`. A turn stops early when an action returns an ending, throws, or finds the signal
 * aborted.
 */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import type {
  CreateElicitationResponse,
  PermissionOption,
  PromptResponse,
  RequestPermissionResponse,
  ToolCall,
} from '@agentclientprotocol/sdk/unstable'
import type { Conversation, SessionUpdate } from './conversations.ts'
import type { Log } from './log.ts'
import { callMcpTool } from './mcp.ts'
import { processActions, type Actions } from './process-steps.ts'
import type { ProcessStep, ScriptedError, Step } from './script.ts'

/** Whoever shows the conversation: the protocol's client, or the terminal. */
export interface Client {
  notify(method: string, params: unknown): Promise<void>
  /**
   * A rejection passes through the waiting step and `follow`, so it ends the turn.
   */
  request(method: string, params: unknown): Promise<unknown>
}

export interface Turn {
  client: Client
  conversation: Conversation
  /** Aborted when the client cancels the turn. */
  signal: AbortSignal
  log: Log
  /** What the client answered last, for `{answer}`. */
  answer: string
}

/** The turn ends with an error that the client is told. */
export class TurnFailure extends Error {
  readonly code: number
  readonly data: unknown

  /**
   * Without a code of its own the failure carries -32603, which JSON-RPC defines as an internal
   * error.
   */
  constructor({ message, code = -32603, data }: ScriptedError) {
    super(message)
    this.code = code
    this.data = data
  }
}

type Ending = Partial<PromptResponse>

/** Does one step after another, and answers how the turn ends when a step ends it. */
export async function follow(steps: Step[], turn: Turn): Promise<Ending | void> {
  for (const step of steps) {
    // Actions that never look at the signal, such as `edit`, are thereby not started once the turn
    // is cancelled.
    turn.signal.throwIfAborted()
    // Steps may come from parsed JSON, which the types don't check, so the lookup can find nothing
    // at run time.
    const act = actions[step.do] as ((step: Step, turn: Turn) => Promise<Ending | void> | Ending | void) | undefined
    if (!act) throw new TurnFailure({ message: `There is no step "${step.do}".`, code: -32602 })
    const ending = await act(step, turn)
    // Even an empty object ends the turn, since `{}` is truthy; only an action that returns
    // nothing lets the next step run.
    if (ending) return ending
  }
}

const actions: Actions<Step, Turn, Ending> = {
  ...(processActions as Actions<ProcessStep, Turn>),

  say: (step, turn) => speak('agent_message_chunk', step, turn),
  think: (step, turn) => speak('agent_thought_chunk', step, turn),

  tool: ({ call, ...course }, turn) => runTool(call, course, turn),
  async edit({ path, text, ...course }, turn) {
    const file = resolve(turn.conversation.cwd, path)
    // Null marks a file that does not exist yet, as distinct from an empty one, and the diff
    // passes that on.
    const oldText = existsSync(file) ? readFileSync(file, 'utf8') : null
    // An empty `text` counts as given and empties the file; only a missing one adds the line.
    const newText = text ?? `${oldText ?? ''}One more line by the scripted agent.\n`
    const call: Partial<ToolCall> & { title: string } = {
      title: `Edit ${path}`,
      kind: 'edit',
      locations: [{ path: file, line: (oldText ?? '').split('\n').length }],
      content: [{ type: 'diff', path: file, oldText, newText }],
      rawInput: { path: file },
    }
    // Writing is handed over as a callback, so the client sees the diff first and the file stays
    // untouched if permission is refused or the outcome is `failed`.
    await runTool(call, course, turn, () => {
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, newText)
    })
  },

  async run({ command }, { conversation, signal }) {
    const options = { cwd: conversation.cwd, signal }
    // A non-zero exit and an abort both reject here, so a cancelled command also surfaces as a
    // `TurnFailure`; callers have to look at the signal to tell them apart.
    await promisify(execFile)('sh', ['-c', command], options).catch(({ message }: Error) => {
      throw new TurnFailure({ message })
    })
  },

  async plan({ entries, everyMs = 0 }, turn) {
    // Runs once more than there are entries, so that the last plan shows everything completed. Two
    // entries give in_progress/pending, completed/in_progress, completed/completed.
    for (let done = 0; done <= entries.length; done++) {
      const state = (index: number) => (index < done ? 'completed' : index === done ? 'in_progress' : 'pending')
      const plan = entries.map((content, index) => ({ content, priority: 'medium', status: state(index) }))
      await send(turn, { sessionUpdate: 'plan', entries: plan })
      await sleep(everyMs, undefined, { signal: turn.signal })
    }
  },

  async question({ message, schema }, turn) {
    const params = { sessionId: turn.conversation.id, mode: 'form', message, requestedSchema: schema }
    const answer = (await turn.client.request('elicitation/create', params)) as CreateElicitationResponse
    // The values of a filled form are joined, so two fields "a" and "b" give "a, b"; a reply
    // without `content` leaves its action word as the answer.
    const content = 'content' in answer ? Object.values(answer.content ?? {}) : [answer.action]
    turn.answer = content.join(', ')
  },

  async update({ update, session, _meta }, turn) {
    // Another session replaces only the `sessionId` in the message; the update is still kept in
    // this turn's conversation.
    await send(turn, update, { ...(session && { sessionId: session }), ...(_meta && { _meta }) })
  },
  async call({ tool, args = {} }, turn) {
    const toolCallId = randomUUID()
    await send(turn, { sessionUpdate: 'tool_call', toolCallId, title: tool, status: 'in_progress', rawInput: args })
    // A tool error only changes the reported status. Its text becomes the answer all the same, and
    // the following steps run.
    const { text, isError } = await callMcpTool(turn.conversation.id, tool, args, turn.signal)
    turn.answer = text
    const content = [{ type: 'content', content: { type: 'text', text } }]
    await send(turn, {
      sessionUpdate: 'tool_call_update',
      toolCallId,
      status: isError ? 'failed' : 'completed',
      content,
    })
  },
  async request({ method, params }, turn) {
    // The script's `params` come last, so they can name another session.
    turn.answer = JSON.stringify(await turn.client.request(method, { sessionId: turn.conversation.id, ...params }))
  },
  notify: ({ method, params }, turn) => turn.client.notify(method, { sessionId: turn.conversation.id, ...params }),

  fail(error) {
    throw new TurnFailure(error)
  },
  end: ({ answer }) => answer,
}

/** Kept before it is sent: whoever loads the conversation later finds at least what a client has seen. */
async function send(
  turn: Turn,
  update: SessionUpdate,
  more: { sessionId?: string; _meta?: Record<string, unknown> } = {},
) {
  const params = { sessionId: turn.conversation.id, update, ...more }
  turn.conversation.keep(params)
  await turn.client.notify('session/update', params)
}

async function speak(
  sessionUpdate: string,
  step: Extract<Step, { do: 'say' }> | Extract<Step, { do: 'think' }>,
  turn: Turn,
) {
  const text = step.text.replaceAll('{answer}', turn.answer)
  const chunks = text.match(step.chunk ? new RegExp(`[^]{1,${step.chunk}}`, 'gu') : /\s*\S+\s*$|\s*\S+|\s+$/g) ?? []
  for (const chunk of chunks) {
    await send(turn, { sessionUpdate, content: { type: 'text', text: chunk } })
    if (step.everyMs) await sleep(step.everyMs, undefined, { signal: turn.signal })
    // Without `everyMs` there is no sleep to reject on abort, so this check is what stops a long
    // text.
    turn.signal.throwIfAborted()
  }
}

/**
 * `runTool` decides by the start of `kind`, not by the id, so scripted options may use any ids as
 * long as the kinds are right.
 */
const permissionOptions: PermissionOption[] = [
  { optionId: 'allow', name: 'Allow', kind: 'allow_once' },
  { optionId: 'allow-always', name: 'Always allow', kind: 'allow_always' },
  { optionId: 'reject', name: 'Reject', kind: 'reject_once' },
]

type ToolCourse = Omit<Extract<Step, { do: 'tool' }>, 'do' | 'call'>

/**
 * Takes a tool call from its announcement through the optional question to its end. `work` runs
 * after permission was given and before the end is reported.
 */
async function runTool(
  call: Partial<ToolCall> & { title: string },
  { toolCallId = randomUUID(), permission, outcome = 'completed' }: ToolCourse,
  turn: Turn,
  work: () => void = () => {},
) {
  const report = (status: string) => send(turn, { sessionUpdate: 'tool_call_update', toolCallId, status })
  // With outcome `none` a refusal goes unreported too, since it also ends through here.
  const end = async (status: string) => {
    if (outcome !== 'none') await report(status)
  }

  if (!permission?.unannounced) await send(turn, { sessionUpdate: 'tool_call', toolCallId, status: 'pending', ...call })
  if (permission) {
    const { options = permissionOptions, session = turn.conversation.id, startsEarly } = permission
    const params = { sessionId: session, toolCall: { toolCallId, ...call }, options }
    // Not awaited yet, so that `startsEarly` can report progress while the question is open.
    const asked = turn.client.request('session/request_permission', params)
    if (startsEarly) await report('in_progress')
    const { outcome: decision } = (await asked) as RequestPermissionResponse
    turn.answer = decision.outcome === 'selected' ? decision.optionId : decision.outcome
    const chosen = options.find(({ optionId }) => optionId === turn.answer)
    // A refusal or a cancelled question fails the tool call but not the turn: later steps still
    // run and can say `{answer}`, for example "reject".
    if (!chosen?.kind.startsWith('allow')) return end('failed')
  }
  await report('in_progress')
  if (outcome !== 'failed') work()
  await end(outcome)
}
