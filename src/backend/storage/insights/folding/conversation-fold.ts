/*
 * Folds a conversation into events: updates and the facts of records both act on one shared state,
 * which holds the open turn, the current turn key, the last known context and mode, and the calls
 * and blocks seen so far. Turns, calls and blocks are objects that later input amends in place, so
 * an event isn't final when it is created. A record's facts must come first because they decide
 * how its updates are read, for instance whether a text counts as a prompt. At the end, what the
 * two collectors gathered is joined to the turns and calls.
 */
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { parentToolCallOf } from '#common/agents/tool-call-meta.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { PermissionRequestUpdate, SessionUpdate, StatusUpdate } from '#common/session/updates.ts'
import type { PathContext } from '../commands/display-path.ts'
import { createContextLoadCollector } from './context-loads.ts'
import type {
  BlockEvent,
  EventBase,
  InsightsEvent,
  SessionEventSource,
  TokenUsage,
  ToolCallEvent,
  TurnEndEvent,
  TurnStart,
  TurnStartEvent,
} from './events.ts'
import { createModelRequestCollector } from './model-requests.ts'
import { countOf, mergeToolCallUpdate, toolCallEventFromUpdate, type CallContext, type ToolCallRecord } from './tool-calls.ts' // prettier-ignore
import type { TurnFacts } from './turn-facts.ts'
import { wakingOrigins } from './turns.ts'
import { createSilences } from './work-times.ts'

/** Turns the updates of a conversation, and what its transcript says beside them, into events. */
export interface ConversationFold {
  /**
   * Takes an update. `position` is the place from which the conversation can be read again so that it begins with this
   * update.
   */
  update: (update: SessionUpdate, at: number | null, position?: unknown) => void
  /** Takes what a record says beside the conversation. To be called before the record's updates. */
  facts: (facts: TurnFacts, at: number | null, position?: unknown) => void
  /**
   * For a transcript this also closes the open turn, so it belongs after the last update.
   */
  events(): InsightsEvent[]
}

/**
 * The whole object is also handed on as the call context when updates of a tool call are merged.
 */
export interface ConversationFoldOptions extends CallContext {
  sessionId: string
  source: Exclude<SessionEventSource, 'hooks'>
  paths: PathContext
  /** The key of the first turn that is read. */
  firstTurnKey?: number
  /** Names what a failed tool call is counted as instead of a failure, such as `rejected`. */
  toolErrorKind?: (update: JsonRecord) => string | undefined
}

/**
 * At most one turn is open at a time. `start` is the very object that is already in the list of
 * events, so changes to it show in the result.
 */
interface OpenTurn {
  start: TurnStartEvent
  /**
   * Serves as the end time when the turn's end is inferred from something that came later.
   */
  lastActivityAt: number | null
  modelId?: string
  usage?: TokenUsage
  /** Whether nothing has happened in the turn yet. */
  isBare: boolean
  /** Whether the prompt is known as it was sent. The agent may then repeat it, and the repetition doesn't count. */
  isSent: boolean
}

/** The member under which Claude Code tells which model a choice such as `default` stands for. */
const usedModelKey = '_claude/model'

/**
 * Brings the outcomes of `turn_closed` to the stop reasons that interrupted and failed turns get
 * elsewhere in the fold.
 */
const outcomeStopReasons = { completed: 'end_turn', interrupted: 'cancelled', failed: 'error' }

export function createConversationFold(options: ConversationFoldOptions): ConversationFold {
  const { sessionId, source, root, paths, firstTurnKey = 1, toolErrorKind } = options
  const base: EventBase = { sessionId }
  const loads = createContextLoadCollector({ startKnown: firstTurnKey === 1, base })
  const requests = createModelRequestCollector({ base })
  const events: InsightsEvent[] = [{ ...base, type: 'session', at: null, source }]
  // `record` gathers what the updates of a call have said so far, and `event` is what is given
  // out.
  const calls = new Map<string, { record: ToolCallRecord; event: ToolCallEvent; outputErrorKind?: string }>()
  /** The kind of failure for each call that a record has reported as failed, whatever the call's updates say. */
  const failures = new Map<string, string>()
  const blocks = new Map<string, BlockEvent>()
  const ends: TurnEndEvent[] = []
  // One below the first key, because opening a turn adds one: with a first key of 5 this starts at
  // 4, and the first turn gets 5.
  let turnKey = firstTurnKey - 1
  let open: OpenTurn | null = null
  // Outlives the turns, so a turn starts with the context that was last reported before it.
  let context: { used?: number; size?: number } = {}
  let modeId: string | undefined
  /** The time of the last record in the person's name that nobody typed, such as a notice of the program. */
  let notPromptAt: number | null | undefined
  let localCaveatId: string | undefined
  // Whether the last update was a piece of prompt text, so that the next piece continues it
  // instead of opening a turn.
  let inPromptText = false

  // The key stays set after a turn has closed, so what comes between two turns is assigned to the
  // earlier one. Before the first turn of this read there is no key to give.
  const ofTurn = () => (turnKey >= firstTurnKey ? { turnKey } : {})

  function closeTurn(at: number | null, how: Pick<TurnEndEvent, 'stopReason' | 'implicit'>) {
    if (!open) return
    // Has to run while the turn is still open, since a sign without an open turn goes nowhere.
    noteSign(at)
    const { modelId, usage } = open
    const end: TurnEndEvent = {
      ...base,
      type: 'turn',
      phase: 'end',
      turnKey,
      at,
      ...how,
      contextUsed: context.used,
      contextSize: context.size,
      modelId,
      usage,
    }
    events.push(end)
    // Kept a second time so that `events()` can set the usage on the same object once all requests
    // are known.
    ends.push(end)
    open = null
    requests.endTurn()
  }

  const noteSign = (at: number | null) => open?.start.silences?.note(at)

  function openTurn(at: number | null, start: Partial<TurnStart>, isSent = false) {
    // Closing comes before the key is raised, so that the end event carries the key of the old
    // turn.
    closeTurn(open?.lastActivityAt ?? null, { implicit: true })
    turnKey += 1
    const event: TurnStartEvent = {
      ...base,
      type: 'turn',
      phase: 'start',
      turnKey,
      at,
      source,
      contextUsed: context.used,
      contextSize: context.size,
      modeId,
      silences: createSilences(at),
      ...start,
    }
    events.push(event)
    open = { start: event, lastActivityAt: at, isBare: true, isSent }
  }

  /**
   * Notes work of the agent. It opens a turn when none is open: agents also work without a prompt, on results from the
   * background or on their own schedule.
   */
  function noteActivity(at: number | null, position: unknown) {
    if (!open) openTurn(at, { promptOrigin: 'agent', position })
    open!.isBare = false
    noteSign(at)
    // A record without a time doesn't erase the last known one.
    open!.lastActivityAt = at ?? open!.lastActivityAt
  }

  // Creates the call's event at its first sight and amends it afterwards. The call thus keeps the
  // time and the turn in which it was first seen, even when its result arrives in a later turn.
  function noteCall(update: JsonRecord, at: number | null): ToolCallEvent {
    const key = textOf(update.toolCallId) ?? ''
    const seen = toolCallEventFromUpdate(base, at, update, root, paths)
    const call = calls.get(key) ?? { record: {}, event: { ...seen, status: 'pending', ...ofTurn() } }
    calls.set(key, call)
    const { record, event } = call
    mergeToolCallUpdate(record, update, options)
    // The output of a terminal comes before the status, and in its place.
    const { data: rawOutput } = recordOf(recordOf(update._meta)?.terminal_output) ?? {}
    // The first kind found in the output is kept, and is used later if the failed update itself
    // doesn't reveal one.
    call.outputErrorKind ??= rawOutput === undefined ? undefined : toolErrorKind?.({ rawOutput })
    event.kind = record.kind ?? event.kind
    event.pathKey ??= seen.pathKey
    event.inSubagent ||= seen.inSubagent || parentToolCallOf(update._meta) !== undefined
    if (record.subject !== undefined) event.subject = record.subject
    if (record.steps) event.steps = record.steps
    const status = textOf(update.status)
    const errorKind = status === 'failed' ? (toolErrorKind?.(update) ?? call.outputErrorKind) : undefined
    // A failure reported by a record outranks the kind found in the update, which outranks the
    // plain status. For example, `failed` becomes `rejected` if `toolErrorKind` says so, but stays
    // `failed` if the record said that. Failures are looked up only here, so a record's facts must
    // arrive before the status.
    if (status) event.status = failures.get(key) ?? errorKind ?? status
    return event
  }

  // A request with a key that was seen before replaces the earlier block. `block` is spread last
  // so that its members win over the defaults.
  function ask(block: Pick<BlockEvent, 'blockKey' | 'kind'> & Partial<BlockEvent>, at: number | null) {
    const unanswered = { answeredAt: null, outcome: null, answeredBy: null }
    blocks.set(block.blockKey, { ...base, type: 'block', at, ...unanswered, ...ofTurn(), ...block })
  }
  // An answer to an unknown request still counts as a sign of life, but creates no block. The
  // outcomes `abandoned` and `cancelled` aren't taken as the person's own answer.
  function answer(blockKey: string, outcome: string, at: number | null) {
    const block = blocks.get(blockKey)
    noteSign(at)
    if (!block) return
    const byUser = !['abandoned', 'cancelled'].includes(outcome)
    Object.assign(block, { answeredAt: at, outcome, answeredBy: byUser ? 'user' : 'inferred' })
  }

  /** The kind of each offered option, by permission request. */
  const offered = new Map<string, Map<string, string>>()

  function askPermission({ requestId, toolCall, options: choices }: PermissionRequestUpdate, at: number | null) {
    // The request may be the first news of the call. Noting it here guarantees the entry in
    // `calls` that is read below.
    const event = noteCall({ ...toolCall }, at)
    event.asked = true
    offered.set(requestId, new Map(choices.map((choice) => [choice.optionId, choice.kind])))
    const { subject, steps } = event
    const { shape } = calls.get(event.callKey)!.record
    ask({ blockKey: requestId, kind: event.kind === 'switch_mode' ? 'plan' : 'permission', subject, steps, shape }, at)
  }

  function onNotice({ notice }: StatusUpdate, at: number | null, position: unknown) {
    if (!notice) return
    // Passed as sent, so that text in the person's name that follows in this turn doesn't open
    // another one.
    if (wakingOrigins.includes(notice.kind) && !open) openTurn(at, { promptOrigin: notice.kind, position }, true)
    if (notice.kind === 'turn_retry') events.push({ ...base, type: 'event', kind: 'turn_retry', at, name: null })
    if (notice.kind === 'account_moved') {
      events.push({ ...base, type: 'event', kind: 'account_move', at, name: notice.trigger })
    }
  }

  function onUserText(text: string, at: number | null, position: unknown) {
    // Undefined means that the last record was no such notice, while null is a notice without a
    // time. The first check keeps an update without a time from matching when there was no notice.
    if (open?.isSent || (notPromptAt !== undefined && notPromptAt === at)) return
    // Text can arrive in pieces: pieces of 100 and 40 characters give one turn with 140.
    if (inPromptText && open) open.start.promptChars = (open.start.promptChars ?? 0) + text.length
    else openTurn(at, { promptChars: text.length, position })
    inPromptText = true
  }

  function onAgentUpdate(update: AcpSessionUpdate, at: number | null, position: unknown) {
    // Messages and thoughts of a sub-agent don't open a turn, and text addressed to it isn't a
    // prompt of the person.
    const inSubagent = parentToolCallOf((update as JsonRecord)._meta) !== undefined
    if (update.sessionUpdate === 'user_message_chunk') {
      if (!inSubagent && update.content.type === 'text') onUserText(update.content.text, at, position)
      return
    }
    inPromptText = false
    noteSign(at)
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
      case 'agent_thought_chunk':
        if (!inSubagent) noteActivity(at, position)
        break
      case 'tool_call':
      case 'tool_call_update': {
        // News of a call may come long after its turn, which was read before when this read began later.
        const isKnown = calls.has(update.toolCallId)
        // An update to a call whose beginning wasn't read belongs to the part before this read, so
        // it is dropped rather than counted as a new call.
        if (!isKnown && firstTurnKey > 1 && update.sessionUpdate === 'tool_call_update') break
        // Late news of a known call doesn't open a turn when none is open.
        if (open || !isKnown) noteActivity(at, position)
        noteCall({ ...update }, at)
        break
      }
      case 'compaction_update':
        if (update.status !== 'completed') break
        // The last reported use stands in for the size before the compaction, as the update isn't
        // asked for it.
        events.push({ ...base, type: 'compaction', at, contextBefore: context.used ?? null, mode: null, ...ofTurn() })
        break
      case 'usage_update': {
        context = { used: countOf(update.used), size: countOf(update.size) }
        if (open) open.modelId = textOf(recordOf(update._meta)?.[usedModelKey]) ?? open.modelId
        const value = { cost: update.cost, context: { usedTokens: context.used, sizeTokens: context.size } }
        events.push({ ...base, type: 'status', at, value })
        break
      }
      case 'current_mode_update':
        modeId = textOf(update.currentModeId) ?? modeId
        break
    }
  }

  return {
    update(update, at, position) {
      if (update.type !== 'session_update') inPromptText = false
      switch (update.type) {
        case 'user_prompt': {
          if (notPromptAt !== undefined && notPromptAt === at) break
          const { promptId, text, origin, steered } = update
          const promptOrigin = (origin?.kind === 'orvane' ? origin.reason : origin?.kind) ?? 'user'
          const prompt = { promptId, promptChars: text.length, promptOrigin }
          // A steering prompt that finds no open turn is treated like any other prompt below.
          if (steered && open) events.push({ ...base, type: 'steer', at, turnKey })
          // A note that the turn begins may come before the prompt that begins it.
          else if (open?.isBare && open.start.promptId === undefined) {
            // An origin that the turn already has is kept, so a turn opened by a notice still
            // shows what woke the agent.
            Object.assign(open.start, { ...prompt, promptOrigin: open.start.promptOrigin ?? promptOrigin })
          } else openTurn(at, { ...prompt, position }, true)
          break
        }
        case 'turn_complete':
          closeTurn(at, { stopReason: update.stopReason })
          break
        case 'turn_closed':
          closeTurn(at, { stopReason: outcomeStopReasons[update.outcome], implicit: true })
          break
        case 'error':
          events.push({ ...base, type: 'event', kind: 'error', at, name: null, ...ofTurn() })
          closeTurn(at, { stopReason: 'error' })
          break
        case 'permission_request':
          // Comes first so that the call and the block get the key of a turn, even if one has to
          // be opened for them.
          noteActivity(at, position)
          askPermission(update, at)
          break
        case 'permission_resolved': {
          const choice = update.optionId === undefined ? undefined : offered.get(update.requestId)?.get(update.optionId)
          // An explicit outcome wins over this kind. Otherwise an option kind such as
          // `reject_once` gives `reject`, and anything else, including an option that isn't found,
          // gives `allow`.
          const kind = choice?.startsWith('reject') ? 'reject' : 'allow'
          answer(update.requestId, update.outcome ?? kind, at)
          break
        }
        case 'elicitation_request':
          noteActivity(at, position)
          ask({ blockKey: update.requestId, kind: 'question' }, at)
          break
        case 'elicitation_resolved':
          answer(update.requestId, update.outcome, at)
          break
        case 'status':
          onNotice(update, at, position)
          break
        case 'session_update':
          onAgentUpdate(update.update, at, position)
          break
      }
    },

    facts(facts, at, position) {
      localCaveatId = facts.localCaveatId ?? localCaveatId
      const ranWithoutModel = facts.commandAfter !== undefined && facts.commandAfter === localCaveatId
      // Set anew by each record, so the mark holds only until the next one.
      notPromptAt = facts.notPrompt || ranWithoutModel ? at : undefined
      if (facts.mode) {
        modeId = facts.mode.id
        // A mode reported at the very time the turn began applies to that turn; otherwise it shows
        // from the next turn on.
        if (open?.start.at === at) open.start.modeId = modeId
      }
      if (facts.wakesAgent) {
        // Work after a wake-up is a turn of its own, so the current one ends at its last activity
        // and `noteActivity` opens the next.
        closeTurn(open?.lastActivityAt ?? null, { implicit: true })
        noteActivity(at, position)
      }
      // Model and usage have to be stored before an interruption closes the turn, because closing
      // copies them into the end event.
      if (facts.model && open) open.modelId = facts.model.id
      if (facts.turnUsage && open) open.usage = facts.turnUsage
      if (facts.interrupted) closeTurn(at, { stopReason: 'cancelled' })
      if (facts.command) events.push({ ...base, type: 'event', kind: 'command', at, name: facts.command })
      if (facts.compaction) {
        const { contextBefore = null, mode = null } = facts.compaction
        events.push({ ...base, type: 'compaction', at, contextBefore, mode, ...ofTurn() })
      }
      if (facts.toolFailure) {
        const { callId, kind } = facts.toolFailure
        failures.set(callId, kind === 'interrupted' ? 'cancelled' : 'failed')
      }
      // Read after the turn may have been opened or closed above, so loads and requests of a
      // record that interrupts a turn get no turn key.
      const turn = open ? turnKey : undefined
      loads.add(facts, at, turn)
      requests.add(facts, at, turn)
    },

    events() {
      // A transcript doesn't say that a turn is over. Another read finds it longer if it is not.
      if (source === 'transcript') closeTurn(open?.lastActivityAt ?? null, { implicit: true })
      const found = requests.events()
      const requestsOfTurn = Map.groupBy(found, (request) => request.turnKey)
      for (const end of ends) {
        const ofEnd = requestsOfTurn.get(end.turnKey)
        // The sum of the turn's requests replaces the usage that the turn itself reported, which
        // remains only where no request was found.
        if (ofEnd) end.usage = sumUsage(ofEnd.map(({ usage }) => usage))
      }
      const resultChars = loads.resultChars()
      const callEvents = [...calls.values()].map(({ event }) => {
        const chars = resultChars.get(event.callKey)
        // Makes a copy, so the call's own event stays as it was.
        return chars === undefined ? event : { ...event, resultChars: chars }
      })
      return [...events, ...callEvents, ...blocks.values(), ...loads.events(), ...found]
    },
  }
}

/**
 * Adds up usages, counting a missing member as 0; an empty list gives zeros. `thought` appears
 * only if at least one usage has it: 5 and a missing value give 5, while all missing leaves it
 * out, so unknown isn't shown as 0.
 */
export function sumUsage(usages: TokenUsage[]): TokenUsage {
  const sum = (member: keyof TokenUsage) => usages.reduce((total, usage) => total + (usage[member] ?? 0), 0)
  const thought = usages.some((usage) => usage.thought !== undefined) ? { thought: sum('thought') } : {}
  return {
    input: sum('input'),
    output: sum('output'),
    cacheRead: sum('cacheRead'),
    cacheWrite: sum('cacheWrite'),
    ...thought,
  }
}
