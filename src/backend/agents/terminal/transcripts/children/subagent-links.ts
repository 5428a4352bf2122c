import { ownMetaKey, readSubagentThreadLink, type ToolCallMeta } from '#common/agents/tool-call-meta.ts'
import { isText } from '#common/json/checks.ts'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { isToolUpdate, type AcpSessionUpdate, type ToolCallUpdate, type ToolUpdate } from '#common/session/acp.ts'
import type {
  AnnouncedChild,
  SubagentEnd,
  SubagentLinkSignal,
} from '#backend/agents/sessions/acp/session-announcement.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { childNamedByOutput, childOfMarks, endOfState, isSpawningCall } from './child-marks.ts'

/** The agent's id of the conversation that the chat holds; undefined while it has none. */
interface LinkContext {
  rootSessionId: string | undefined
}

const bound = 500
const passedKinds = new Set(['tool_call', 'tool_call_update', 'agent_message_chunk', 'agent_thought_chunk', 'plan'])
const finalStatuses = new Set<unknown>(['completed', 'failed', 'cancelled'])

const sessionKey = (id: string) => `session:${id}`
const markedKey = (id: string) => `marked:${id}`
const agentKey = (id: string) => `agent:${id}`

/**
 * Gives every agent that a chat's agent starts a card: a tool call of the parent that stands for the child, and under
 * which the child's own steps appear.
 */
export class SubagentLinkRegistry {
  readonly #logger: ScopedLogger
  /** Whether to drop what a child session says before it has a card. */
  readonly #standardSubagents: boolean
  /** The tool call that is each child's card, by the child's key. */
  readonly #parents = new Map<string, string | null>()
  readonly #cards = new Set<string>()
  readonly #live = new Set<string>()
  /** The session or child that made each spawning call, in the order of the calls. */
  readonly #spawnScope = new Map<string, string>()
  /** The child key that each spawning call was tied to. */
  readonly #claimedBy = new Map<string, string>()
  /** The card of each thread address, and the address of each thread id. */
  readonly #threads = new Map<string, string>()
  readonly #threadAddresses = new Map<string, string>()
  readonly #cancellable = new Set<string>()

  constructor(logger: ScopedLogger, { standardSubagents }: { standardSubagents: boolean }) {
    this.#logger = logger
    this.#standardSubagents = standardSubagents
  }

  /** Restores a registry. Malformed entries are skipped. */
  static restore(value: unknown, logger: ScopedLogger, options: { standardSubagents: boolean }): SubagentLinkRegistry {
    const registry = new SubagentLinkRegistry(logger, options)
    const state = recordOf(value) ?? {}
    const listed = (name: string): unknown[] => (Array.isArray(state[name]) ? state[name] : [])
    const entries = (name: string) =>
      listed(name).filter((entry): entry is [string, unknown] => Array.isArray(entry) && isText(entry[0]))
    const pairs = (name: string) => entries(name).filter((entry): entry is [string, string] => isText(entry[1]))
    for (const [child, card] of entries('parents'))
      if (card === null || isText(card)) put(registry.#parents, child, card)
    for (const card of listed('cards').filter(isText)) add(registry.#cards, card)
    for (const call of listed('live').filter(isText)) add(registry.#live, call)
    for (const [call, scope] of pairs('spawnScope')) put(registry.#spawnScope, call, scope)
    for (const [call, child] of pairs('claimedBy'))
      if (registry.#spawnScope.has(call)) registry.#claimedBy.set(call, child)
    for (const [address, card] of pairs('threads')) put(registry.#threads, address, card)
    for (const [thread, address] of pairs('threadAddresses')) put(registry.#threadAddresses, thread, address)
    for (const child of listed('cancellable').filter(isText)) add(registry.#cancellable, child)
    return registry
  }

  toState(): JsonRecord {
    return {
      parents: [...this.#parents],
      cards: [...this.#cards],
      live: [...this.#live],
      spawnScope: [...this.#spawnScope],
      claimedBy: [...this.#claimedBy],
      threads: [...this.#threads],
      threadAddresses: [...this.#threadAddresses],
      cancellable: [...this.#cancellable],
    }
  }

  /**
   * Finds the place of an update in the transcript. `before` is to be emitted first; an `update` that is null is
   * dropped.
   */
  ingest(
    { sessionId, update }: { sessionId: string; update: AcpSessionUpdate },
    context: LinkContext,
  ): { before: AcpSessionUpdate[]; update: AcpSessionUpdate | null } {
    const child = childSessionOf(sessionId, context)
    const { before, key, markedId } = this.#childOf(child, sessionId, update._meta)
    const card = key === undefined ? undefined : this.#parents.get(key)
    const isPassed = key === undefined || passedKinds.has(update.sessionUpdate)
    if (!isPassed || (child !== undefined && this.#standardSubagents && !card)) return { before, update: null }
    if (!isToolUpdate(update)) {
      // Without a card, a child's words would read as its parent's.
      if (key === undefined) return { before, update }
      return { before, update: card ? marked(update, { parentToolCallId: card }) : null }
    }
    const call = child === undefined ? update : { ...update, toolCallId: `${child}:${update.toolCallId}` }
    this.trackToolCall(call, markedId ?? child ?? sessionId)
    return { before, update: this.#stamped(call, this.#noteCodexThreads(call) ?? card) }
  }

  ingestPermission(request: JsonRecord, context: LinkContext): { before: AcpSessionUpdate[]; params: JsonRecord } {
    const call = recordOf(request.toolCall) as ToolCallUpdate | undefined
    if (!call || !isText(call.toolCallId)) return { before: [], params: request }
    const sessionId = textOf(request.sessionId) ?? context.rootSessionId ?? ''
    const child = childSessionOf(sessionId, context) ?? this.#childNamedBy(call.toolCallId)
    const { before, key } = this.#childOf(child, sessionId, call._meta ?? request._meta)
    const needsPrefix = child !== undefined && !call.toolCallId.startsWith(`${child}:`)
    const addressed = needsPrefix ? { ...call, toolCallId: `${child}:${call.toolCallId}` } : call
    const toolCall = this.#stamped(addressed, key === undefined ? undefined : this.#parents.get(key))
    return { before, params: { ...request, toolCall } }
  }

  /** Takes what the agent says of a child, and answers what the transcript shows of it. */
  link(signal: SubagentLinkSignal): AcpSessionUpdate[] {
    switch (signal.kind) {
      case 'session-spawned':
        return this.#sessionChildSpawned(signal.parentSessionId, signal.childSessionId, signal.toolCallId)
      case 'session-announced':
        return this.announceSessionChild(signal.parentSessionId, signal.childSessionId, signal.info)
      case 'session-ended':
        return this.#childEnded(sessionKey(signal.childSessionId), signal.end)
      case 'marked-child':
        return this.#claimMarkedChild(signal.childSessionId, signal.parentSessionId)
      case 'marked-ended':
        return this.#childEnded(markedKey(signal.childSessionId), signal.end)
      case 'agent-started':
        return this.#tie(agentKey(signal.agentId), signal.toolCallId)
      case 'agent-ended':
        return this.#childEnded(agentKey(signal.agentId), signal.end, { failure: signal.reason })
    }
  }

  announceSessionChild(parentSessionId: string, childSessionId: string, info: AnnouncedChild): AcpSessionUpdate[] {
    const { title, description, cancel, state } = info
    const key = sessionKey(childSessionId)
    const parentToolCallId = this.#parents.get(sessionKey(parentSessionId))
    const address = this.#threadAddresses.get(childSessionId)
    const cancelChanged = cancel !== undefined && cancel !== this.#cancellable.has(childSessionId)
    if (cancelChanged && cancel) add(this.#cancellable, childSessionId)
    else if (cancelChanged) this.#cancellable.delete(childSessionId)
    const mark: ToolCallMeta = {
      subagent: true,
      standard: true,
      ...(parentToolCallId && { parentToolCallId }),
      ...(cancelChanged && { cancellable: cancel }),
      ...(address && { addressable: true }),
    }

    const known = this.#parents.get(key)
    const toolCallId = known ?? (address && this.#threads.get(address)) ?? childSessionId
    if (!known) {
      if (address) put(this.#threads, address, toolCallId)
      this.#tie(key, toolCallId)
      add(this.#live, toolCallId)
    }
    const told = { toolCallId, ...(title && { title }), ...(description && { rawInput: { prompt: description } }) }
    const updates: AcpSessionUpdate[] = []
    if (!known && toolCallId === childSessionId) {
      updates.push(marked({ sessionUpdate: 'tool_call', title: 'subagent', ...told, status: 'in_progress' }, mark))
    } else if (!known || cancelChanged || title || description) {
      updates.push(marked({ sessionUpdate: 'tool_call_update', ...told }, mark))
    }

    const end = state && endOfState(state)
    if (end) updates.push(...this.#childEnded(key, end, { standard: true }))
    else if (state?.state === 'running' && !this.#live.has(toolCallId)) {
      add(this.#live, toolCallId)
      updates.push(marked({ sessionUpdate: 'tool_call_update', toolCallId, status: 'in_progress' }, mark))
    }
    return updates
  }

  trackToolCall(update: ToolUpdate, scope: string): void {
    const { toolCallId } = update
    if (finalStatuses.has(update.status)) {
      const child = this.#spawnScope.has(toolCallId) ? childNamedByOutput(update.rawOutput) : undefined
      if (child) this.confirmSpawn(toolCallId, child)
      this.#live.delete(toolCallId)
      this.#forgetSpawnCall(toolCallId)
    } else if (update.sessionUpdate === 'tool_call') {
      add(this.#live, toolCallId)
      if (isSpawningCall(update) && !this.#spawnScope.has(toolCallId)) this.#spawnScope.set(toolCallId, scope)
      if (this.#spawnScope.size > bound) this.#forgetSpawnCall(this.#spawnScope.keys().next().value!)
    }
  }

  /** Ties a spawning call to the child that it names itself, which settles an earlier guess. */
  confirmSpawn(toolCallId: string, childSessionId: string): void {
    const key = markedKey(childSessionId)
    const guess = this.#parents.get(key) ?? null
    const claimed = this.#claimedBy.get(toolCallId)
    this.#tie(key, toolCallId)
    if (guess === toolCallId) return
    if (claimed !== undefined) this.#parents.set(claimed, guess)
    if (guess !== null && claimed !== undefined) this.#claimedBy.set(guess, claimed)
    else if (guess !== null) this.#claimedBy.delete(guess)
    if (guess === null && claimed === undefined) return
    this.#logger.info('subagent link corrected by the spawning call', { toolCallId, guessedToolCallId: guess })
  }

  hasCardFor(childSessionId: string): boolean {
    return Boolean(this.#parents.get(sessionKey(childSessionId)))
  }

  /** The address to which messages for the sub-agent of this tool call go. */
  relayAddressOf(toolCallId: string): string | undefined {
    return this.#threads.entries().find(([, card]) => card === toolCallId)?.[0]
  }

  /** The session to cancel when the user stops the sub-agent of this tool call. */
  cancellableChild(toolCallId: string): string | undefined {
    return this.#cancellable.values().find((child) => this.#parents.get(sessionKey(child)) === toolCallId)
  }

  /** The child that an update belongs to: the one that its marks name, else the child session that sent it. */
  #childOf(child: string | undefined, sessionId: string, meta: unknown) {
    const { marked: named, agentId } = childOfMarks(meta)
    const before = named ? this.#claimMarkedChild(named.id, named.parentId ?? sessionId) : []
    const key = named ? markedKey(named.id) : child === undefined ? agentId && agentKey(agentId) : sessionKey(child)
    return { before, key, markedId: named?.id }
  }

  /** The child whose running call a request names: it may come through the parent's session. */
  #childNamedBy(toolCallId: string): string | undefined {
    if (this.#live.has(toolCallId) && !toolCallId.includes(':')) return undefined
    const children = this.#parents
      .keys()
      .flatMap((key) => (key.startsWith(sessionKey('')) ? [key.slice(sessionKey('').length)] : []))
    return children.find((child) => toolCallId.startsWith(`${child}:`) || this.#live.has(`${child}:${toolCallId}`))
  }

  /**
   * The oldest spawning call that has no child yet. Children begin in the order of their calls, so a new one is taken
   * for that call's.
   */
  #unclaimedSpawn(scope: string): string | undefined {
    return this.#spawnScope.entries().find(([call, made]) => made === scope && !this.#claimedBy.has(call))?.[0]
  }

  #claimMarkedChild(childSessionId: string, parentSessionId: string): AcpSessionUpdate[] {
    const key = markedKey(childSessionId)
    if (this.#parents.get(key)) return []
    const call = this.#unclaimedSpawn(parentSessionId)
    if (call !== undefined) return this.#tie(key, call)
    put(this.#parents, key, null)
    return []
  }

  #sessionChildSpawned(parentSessionId: string, childSessionId: string, given: string | undefined): AcpSessionUpdate[] {
    const isOfChild = this.#parents.has(sessionKey(parentSessionId))
    const call =
      given === undefined ? this.#unclaimedSpawn(parentSessionId) : isOfChild ? `${parentSessionId}:${given}` : given
    if (call !== undefined) return this.#tie(sessionKey(childSessionId), call)
    return this.announceSessionChild(parentSessionId, childSessionId, { title: undefined, description: undefined })
  }

  /**
   * Ties a child to its call. Answers the update that makes a card of the call, when the transcript has that call and
   * no card of it yet.
   */
  #tie(key: string, toolCallId: string): AcpSessionUpdate[] {
    const isNews = this.#live.has(toolCallId) && !this.#cards.has(toolCallId)
    put(this.#parents, key, toolCallId)
    add(this.#cards, toolCallId)
    if (this.#spawnScope.has(toolCallId)) this.#claimedBy.set(toolCallId, key)
    return isNews ? [marked({ sessionUpdate: 'tool_call_update', toolCallId }, { subagent: true })] : []
  }

  #childEnded(key: string, end: SubagentEnd, { failure, standard }: ToolCallMeta = {}): AcpSessionUpdate[] {
    const toolCallId = this.#parents.get(key)
    if (!toolCallId) return []
    // A call that started its child in the background is complete already, and only a failure is news.
    if (!this.#live.delete(toolCallId) && (standard || end !== 'failed')) return []
    const mark: ToolCallMeta = {
      subagent: true,
      ...(standard && { standard }),
      ...(end === 'cancelled' && { interrupted: true }),
      ...(failure && { failure }),
    }
    return [
      marked({ sessionUpdate: 'tool_call_update', toolCallId, status: end === 'completed' ? end : 'failed' }, mark),
    ]
  }

  #forgetSpawnCall(toolCallId: string): void {
    this.#spawnScope.delete(toolCallId)
    this.#claimedBy.delete(toolCallId)
  }

  /**
   * Notes the thread that the call is about, and answers the card of the thread above it: threads are addressed like
   * files.
   */
  #noteCodexThreads(call: ToolUpdate): string | undefined {
    const thread = readSubagentThreadLink(call)
    if (!thread) return undefined
    const { threadId, path } = thread
    put(this.#threadAddresses, threadId, path)
    if (!this.#threads.has(path)) put(this.#threads, path, this.#parents.get(sessionKey(threadId)) ?? call.toolCallId)
    return this.#threads.get(path.slice(0, path.lastIndexOf('/')))
  }

  #stamped<Call extends { toolCallId: string; _meta?: unknown }>(
    call: Call,
    parentToolCallId: string | null | undefined,
  ): Call {
    const isCard = this.#cards.has(call.toolCallId)
    const hasParent = parentToolCallId && parentToolCallId !== call.toolCallId
    return isCard || hasParent
      ? marked(call, { ...(isCard && { subagent: true }), ...(hasParent && { parentToolCallId }) })
      : call
  }
}

const childSessionOf = (sessionId: string, { rootSessionId }: LinkContext) =>
  rootSessionId === undefined || sessionId === rootSessionId ? undefined : sessionId

function marked<const Update extends object>(update: Update, mark: ToolCallMeta): Update {
  const meta = recordOf(recordOf(update)?._meta)
  return { ...update, _meta: { ...meta, [ownMetaKey]: { ...recordOf(meta?.[ownMetaKey]), ...mark } } }
}

function add(set: Set<string>, member: string): void {
  if (set.add(member).size > bound) set.delete(set.values().next().value!)
}

function put<Value>(map: Map<string, Value>, key: string, value: Value): void {
  if (map.set(key, value).size > bound) map.delete(map.keys().next().value!)
}
