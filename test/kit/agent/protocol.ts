/*
 * Answers a client's requests, one JSON text per line. Each input line is logged first, then
 * either gets the script's fixed answer or goes on to the library, which calls the handlers
 * registered in `serveClient`. Handlers that open a conversation enter it in `sessions`; prompts,
 * steering and choices look it up there and fail if it is not open. A prompt becomes a list of
 * steps, which `follow` carries out once the earlier turns of that conversation have ended.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Readable, Writable } from 'node:stream'
import {
  agent,
  methods,
  ndJsonStream,
  RequestError,
  type AgentContext,
  type AgentRequestContext,
  type ContentBlock,
  type InitializeResponse,
  type McpServer,
  type PromptRequest,
  type PromptResponse,
  type SessionConfigOption,
  type SessionModeState,
} from '@agentclientprotocol/sdk/unstable'
import { recordsOf } from '#common/json/read.ts'
import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import { openConversations, type Conversation } from './conversations.ts'
import type { Log } from './log.ts'
import { noteMcpServers } from './mcp.ts'
import { leave } from './process-steps.ts'
import type { AgentScript, ScriptedAnswer, Step } from './script.ts'
import { follow, TurnFailure, type Turn } from './steps.ts'
import { commands, findSteps } from './words.ts'

/**
 * A script's `initialize` is spread over this one member at a time: if it names
 * `agentCapabilities`, it replaces that whole object and must repeat what should stay.
 */
const aboutAgent: InitializeResponse = {
  protocolVersion: 1,
  agentInfo: { name: 'scripted-agent', title: 'Scripted agent', version: '1.0.0' },
  agentCapabilities: {
    loadSession: true,
    promptCapabilities: { image: true, embeddedContext: true },
    mcpCapabilities: { http: true },
    sessionCapabilities: { resume: {}, fork: {}, list: {} },
  },
}

const signInMethod = { id: 'scripted-sign-in', name: 'Sign in', description: 'Any call of it succeeds.' }

const modes: SessionModeState = {
  currentModeId: 'ask',
  availableModes: [
    { id: 'ask', name: 'Ask', description: 'Asks before it changes anything' },
    { id: 'code', name: 'Code', description: 'Changes files by itself' },
    { id: 'plan', name: 'Plan', description: 'Only reads and plans' },
  ],
}

/**
 * The first value is the default, so `values` may not be empty, nor may a value be an empty
 * string. `['steady', 'quick']` gives the current value `steady` and the names `Steady` and
 * `Quick`.
 */
const select = (id: string, name: string, category: string, values: string[]): SessionConfigOption => ({
  type: 'select',
  id,
  name,
  category,
  currentValue: values[0]!,
  options: values.map((value) => ({ value, name: value[0]!.toUpperCase() + value.slice(1) })),
})

const configOptions = [
  select('model', 'Model', 'model', ['steady', 'quick']),
  select('effort', 'Effort', 'thought_level', ['medium', 'low', 'high']),
]

/**
 * `models` has no default: it is there only if the script's `session` supplies it.
 */
interface SessionDescription {
  modes?: SessionModeState
  configOptions?: SessionConfigOption[]
  models?: { currentModelId: string; [member: string]: unknown }
}

const tellCommands: Step = {
  do: 'update',
  update: { sessionUpdate: 'available_commands_update', availableCommands: commands },
}

interface OpenConversation {
  conversation: Conversation
  /** Prompts of one conversation wait for each other. */
  lastTurn: Promise<unknown>
  /** What the running turn has to do; steps that are added are done too. */
  steps: Step[] | null
  /**
   * Does nothing before the first turn. Later it aborts the turn that began last, which has no
   * effect once that has ended; prompts that still wait are not touched.
   */
  cancel(): void
}

/** Speaks the Agent Client Protocol on standard input and output until the input ends. */
export async function serveClient({ folder, script, log }: { folder: string; script: AgentScript; log: Log }) {
  const store = openConversations(join(folder, 'conversations'))
  const sessions = new Map<string, OpenConversation>()
  const signInFile = join(folder, 'signed-in')

  // The file is looked for at each call, so signing in counts at once, also for other processes
  // with the same folder.
  const assertSignedIn = () => {
    if (script.needsSignIn && !existsSync(signInFile)) throw RequestError.authRequired()
  }

  const beginTurn = (conversation: Conversation, client: AgentContext, signal: AbortSignal): Turn => ({
    client,
    conversation,
    signal,
    log,
    answer: '',
  })

  function openSession(conversation: Conversation, client: AgentContext, mcpServers: McpServer[] = []) {
    noteMcpServers(conversation.id, mcpServers)
    // A client may resume what is open already, even in the middle of a turn.
    if (!sessions.has(conversation.id)) {
      // A fresh entry in place of an existing one would lose the running turn: new prompts would
      // not wait for it, and steering and cancelling would miss it.
      sessions.set(conversation.id, { conversation, lastTurn: Promise.resolve(), steps: null, cancel() {} })
    }
    // The client must know the conversation before it hears more of it, so the answer goes first.
    setImmediate(() => {
      // This turn stands outside `lastTurn` and `cancel`: prompts do not wait for it, and nothing
      // aborts its signal.
      const turn = beginTurn(conversation, client, new AbortController().signal)
      follow(script.opened ?? [tellCommands], turn).catch((err: unknown) => console.error(err))
    })
    return describeSession(conversation, script)
  }

  function findStored(sessionId: string): Conversation {
    assertSignedIn()
    const conversation = store.find(sessionId)
    if (!conversation) throw RequestError.sessionNotFound(sessionId)
    return conversation
  }

  function findOpen(sessionId: string): OpenConversation {
    assertSignedIn()
    const session = sessions.get(sessionId)
    if (!session) throw RequestError.sessionNotFound(sessionId)
    return session
  }

  async function takePrompt({ params, client, signal }: AgentRequestContext<PromptRequest>): Promise<PromptResponse> {
    const { sessionId, prompt } = params
    const session = findOpen(sessionId)
    const { conversation } = session
    const steps = findSteps(textOf(prompt), script)
    const turn = session.lastTurn.then(async (): Promise<PromptResponse> => {
      // The prompt is stored when its turn begins, not when it arrives, so the file has the order
      // of the turns. It is not sent back now; a later load replays it.
      for (const content of prompt) conversation.keep({ sessionId, update: echo(content).update })
      const cancellation = new AbortController()
      // A turn stops by the cancel notification or by the abort of its own request. The latter can
      // happen while the prompt still waits, and then the signal is aborted from the start.
      const cancelled = AbortSignal.any([cancellation.signal, signal])
      session.cancel = () => cancellation.abort()
      // `follow` gets this same array, which is how `steer` reaches the running turn by pushing to
      // it. A copy would cut that link.
      session.steps = steps
      try {
        const ending = await follow(steps, beginTurn(conversation, client, cancelled))
        return { stopReason: 'end_turn', ...ending }
      } catch (err) {
        // Comes before any look at the kind of error: whatever is thrown once the signal is
        // aborted counts as the cancellation, which the client gets as a stop reason and not as an
        // error.
        if (cancelled.aborted) return { stopReason: 'cancelled' }
        throw err instanceof TurnFailure ? new RequestError(err.code, err.message, err.data) : err
      } finally {
        // From here on `steer` answers `promptRequired` and no longer adds steps to a list that is
        // done.
        session.steps = null
      }
    })
    // The client gets a failure through `turn`. The chain holds a promise that cannot reject, or
    // one failed turn would make the later prompts fail without running.
    session.lastTurn = turn.catch(() => {})
    return turn
  }

  /** Takes a prompt into the running turn. */
  function steer({ sessionId, prompt }: PromptRequest) {
    const { steps } = findOpen(sessionId)
    if (!steps) return { outcome: 'promptRequired', reason: 'noRunningTurn' }
    // The echoes go first, so the person's message comes before the steps that it asks for.
    steps.push(...prompt.map(echo), ...findSteps(textOf(prompt), script))
    return { outcome: 'injected' }
  }

  function choose(sessionId: string, option: string, value: string | boolean) {
    const { conversation } = findOpen(sessionId)
    conversation.choose(option, value)
    return describeSession(conversation, script)
  }

  // The request's folder is set in memory only. The file keeps the one from its last `opened`
  // line, and `session.list` goes by that.
  const goOnIn = ({ sessionId, cwd }: { sessionId: string; cwd: string }) =>
    Object.assign(findStored(sessionId), { cwd })

  const { session } = methods.agent
  const app = agent({ name: 'scripted-agent' })
    .onRequest(methods.agent.initialize, () => ({
      ...aboutAgent,
      ...(script.needsSignIn && { authMethods: [signInMethod] }),
      ...script.initialize,
    }))
    .onRequest(methods.agent.authenticate, () => writeFileSync(signInFile, ''))
    .onRequest(session.new, ({ params, client }) => {
      assertSignedIn()
      const conversation = store.create(params.cwd)
      return { sessionId: conversation.id, ...openSession(conversation, client, params.mcpServers) }
    })
    .onRequest(session.load, async ({ params, client }) => {
      const conversation = goOnIn(params)
      // The whole history is sent before the answer. Resuming skips this and is otherwise the
      // same.
      for (const update of conversation.updates()) await client.notify<unknown>('session/update', update)
      return openSession(conversation, client, params.mcpServers)
    })
    .onRequest(session.resume, ({ params, client }) => openSession(goOnIn(params), client, params.mcpServers))
    .onRequest(session.fork, ({ params, client }) => {
      const fork = store.fork(findStored(params.sessionId), params.cwd)
      return { sessionId: fork.id, ...openSession(fork, client, params.mcpServers) }
    })
    .onRequest(session.list, ({ params }) => {
      const found = store.list().filter(({ cwd }) => !params.cwd || cwd === params.cwd)
      return { sessions: found.map(({ id, cwd }) => ({ sessionId: id, cwd })) }
    })
    .onRequest(session.prompt, takePrompt)
    // The bridges of Claude Code and Codex name it so.
    .onRequest(
      '_session/steering',
      (params) => params as PromptRequest,
      ({ params }) => steer(params),
    )
    .onNotification(session.cancel, ({ params }) => sessions.get(params.sessionId)?.cancel())
    .onRequest(session.setMode, ({ params }) => void choose(params.sessionId, 'mode', params.modeId))
    .onRequest(session.setConfigOption, ({ params }) => ({
      configOptions: choose(params.sessionId, params.configId, params.value).configOptions ?? [],
    }))
    // The older way to choose a model, which agents still offer and the library has dropped.
    .onRequest(
      'session/set_model',
      (params) => params as { sessionId: string; modelId: string },
      ({ params }) => void choose(params.sessionId, 'model', params.modelId),
    )

  const input = Readable.toWeb(Readable.from(readFrames(script, log))) as ReadableStream<Uint8Array>
  await app.connect(ndJsonStream(Writable.toWeb(process.stdout), input)).closed
  leave()
}

/** What reaches the library: all but the requests whose answer the script fixes. */
async function* readFrames(script: AgentScript, log: Log) {
  for await (const line of readLines(process.stdin.setEncoding('utf8'))) {
    log('line', line)
    const { id, method } = readEnvelope(line)
    // If the script fixes an answer for `session/new`, a request with id 3 gets it here with id 3,
    // and the library never sees the request. With `never`, or for a message without an id, the
    // line is dropped in silence. Responses to the agent's own requests have no method and pass
    // through.
    const answer = method === undefined ? undefined : script.answers?.[method]
    if (!answer) yield Buffer.from(`${line}\n`)
    else if (answer !== 'never' && id !== undefined) {
      process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...completeError(answer) })}\n`)
    }
  }
}

/** Unlike `node:readline`, which also ends lines where JSON texts may hold such characters. */
async function* readLines(input: AsyncIterable<string>) {
  // Holds the unfinished line between chunks: after `{"a"` and then `:1}\n{"b`, the line `{"a":1}`
  // is yielded and `{"b` waits. Text after the last newline is not yielded when the input ends.
  let rest = ''
  for await (const chunk of input) {
    rest += chunk
    if (!chunk.includes('\n')) continue
    const lines = rest.split('\n')
    rest = lines.pop() ?? ''
    yield* lines
  }
}

/**
 * Text that is not JSON, or is `null`, gives no method, so `readFrames` passes it on to the
 * library as it came.
 */
function readEnvelope(line: string): { id?: unknown; method?: string } {
  try {
    return (JSON.parse(line) as object | null) ?? {}
  } catch {
    return {}
  }
}

/**
 * -32603 is the internal error of JSON-RPC, used unless the script names a code: `{ error: {
 * message: 'x' } }` goes out with -32603 and `x`. An answer without `error` stays as it is.
 */
const completeError = (answer: Exclude<ScriptedAnswer, 'never'>) =>
  'error' in answer ? { error: { code: -32603, ...answer.error } } : answer

/** What the person wrote: Orvane puts its context in front, in the same text or in one of its own. */
function textOf(prompt: ContentBlock[]): string {
  // Blocks that are not text add nothing to the words. A block that begins with `<orvane-` even
  // after stripping is left out whole; the rest are joined by newlines.
  return prompt
    .flatMap((block) => (block.type === 'text' ? stripInjectedContext(block.text) : []))
    .filter((text) => !text.trimStart().startsWith('<orvane-'))
    .join('\n')
}

const echo = (content: ContentBlock) =>
  ({ do: 'update', update: { sessionUpdate: 'user_message_chunk', content } }) satisfies Step

/** The session with what was chosen in this conversation, also by an earlier process. */
function describeSession({ choices }: Conversation, script: AgentScript): SessionDescription {
  // The defaults are shared by the whole process and the lines below write to them. Without the
  // clone, a choice in one conversation would show in the others.
  const described: SessionDescription = structuredClone({ modes, configOptions, ...script.session })
  if (described.modes && choices.mode) described.modes.currentModeId = String(choices.mode)
  if (described.models && choices.model) described.models.currentModelId = String(choices.model)
  // A script may lay anything over them.
  for (const option of recordsOf(described.configOptions)) {
    // `??` lets a chosen `false` stand. With only `model` set to `quick`, the model shows `quick`
    // and the effort stays at `medium`.
    option.currentValue = choices[String(option.id)] ?? option.currentValue
  }
  return described
}
