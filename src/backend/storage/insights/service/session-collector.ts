import { homedir } from 'node:os'
import { isDeepStrictEqual } from 'node:util'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { CommandStep } from '../commands/command-steps.ts'
import { commandSubject } from '../commands/command-steps.ts'
import { countCommandVocabulary } from '../folding/command-words.ts'
import type { InsightsEvent, SessionEventSource } from '../folding/events.ts'
import { matchTurns, turnToleranceMs } from '../folding/same-turns.ts'
import { parseSessionFacts } from '../folding/session-facts.ts'
import { costBaseline, isCostBaseline } from '../folding/turn-costs.ts'
import { foldSession, type FoldedSession, type SessionReference } from '../folding/session-fold.ts'
import type { SessionListing, SessionReading, SessionSource, TailStart } from '../sources/session-source.ts'
import type { InsightsStore } from '../store/insights-store.ts'
import { withoutTurns } from '../store/copied-turns.ts'
import type { SessionSummary, TurnRow } from '../store/rows.ts'
import type { SubjectRelabelling } from '../store/session-rows.ts'
import type { CommandVocabulary } from '../store/vocabulary.ts'
import type { InsightsTiming } from './op-timing.ts'

/** What the sub-agents of a session did, from wherever their agent's program keeps it. */
export type SubagentReader = (sessionId: string, source: SessionEventSource) => Promise<InsightsEvent[]>

export interface CollectorOptions {
  store: InsightsStore
  /** What the application knows of a session; undefined when it was deleted. */
  resolveReference: (sessionId: string) => SessionReference | undefined
  readSubagents?: SubagentReader
  /** Where the program of an agent keeps its settings. */
  agentConfigDir?: (adapterId: string) => string | null
  /** The time before which nothing is kept. */
  cutoff: () => number
  logger: ScopedLogger
  timing: InsightsTiming
  now: () => number
}

export interface FoundSession {
  source: SessionSource
  listing: SessionListing
  reference: SessionReference
  /** Whether the session must be read from its beginning. */
  whole?: boolean
}

export interface SessionRead {
  events: InsightsEvent[]
  /** The turn from which on the session was read; null when it was read as a whole. */
  tail: TailStart | null
}

/** A session as it is stored: without the turns that count in another session, which are in `copied`. */
export interface CollectedSession extends FoldedSession {
  copied: TurnRow[]
}

/** Reads sessions from their sources, and stores what they did. */
export interface SessionCollector {
  isCurrent(listing: SessionListing): boolean
  referenceOf(sessionId: string): SessionReference | undefined
  /** Finds a session; undefined when it has nothing to count, or was deleted. */
  find(
    source: SessionSource,
    listing: SessionListing | undefined,
    reference?: SessionReference,
  ): FoundSession | undefined
  /** Reads a session from its beginning, starting at once. `deleting`: its stored data are deleted next. */
  readWhole(found: FoundSession, options?: { deleting?: boolean }): Promise<SessionRead>
  /** Stores what a session did. `read`: its events, where they were read already. */
  process(found: FoundSession, read?: Promise<SessionRead>, rewoundAt?: number): Promise<void>
  /** Turns events into rows, without storing them. */
  fold(reference: SessionReference, events: readonly InsightsEvent[], reason: string): CollectedSession

  /**
   * Switches on or off that subjects of tool calls are noted, which may be named otherwise once more commands are
   * known.
   */
  noteSubjects(on: boolean): void
  /** Learns names of commands from the calls that were counted. */
  learn(): void
  /** Answers the noted subjects that have another name now, and forgets them. */
  takeRelabellings(): SubjectRelabelling[]
}

/**
 * The version of the counting. Changing it has every session read anew whose source still exists. No fingerprint of a
 * source may begin with it.
 */
export const foldVersion = 'v3/'

/** Folders under the home folder whose files may be named in answers. */
const shownHomeFolders = ['.agents', '.config']

const usageColumns = [
  'input_tokens',
  'output_tokens',
  'thought_tokens',
  'cache_read_tokens',
  'cache_write_tokens',
  'usage_scope',
  'usage_source',
] as const
const modelColumns = [
  'model_id',
  'model_reported',
  'model_source',
  'model_family',
  'model_version',
  'model_variant',
] as const

/** How long before a turn's beginning notes may belong to it, because transcripts tell the beginning late. */
const factMarginMs = 60 * 60_000

interface NotedSubject {
  key: string
  steps: readonly CommandStep[]
  subject: string | undefined
}

export function createSessionCollector(options: CollectorOptions): SessionCollector {
  const { store, resolveReference, readSubagents, agentConfigDir, cutoff, logger, timing, now } = options
  let vocabulary: CommandVocabulary = store.readVocabulary()
  let isNoting = false
  const noted = new Map<string, { calls: NotedSubject[]; blocks: NotedSubject[] }>()

  const reading = ({ worktreePath, adapterId }: SessionReference): SessionReading => ({
    vocabulary,
    root: worktreePath,
    paths: { home: homedir(), dirs: shownHomeFolders, configDir: agentConfigDir?.(adapterId) ?? null },
  })

  async function readSubagentEvents(sessionId: string, source: SessionEventSource): Promise<InsightsEvent[]> {
    try {
      return (await readSubagents?.(sessionId, source)) ?? []
    } catch (err) {
      logger.warn('insights sub-agent read failed', { sessionId, err })
      return []
    }
  }

  async function readSessionEvents(found: FoundSession, tail: TailStart | null, atOnce = false) {
    const { source, listing, reference } = found
    const { sessionId } = reference
    const fields = () => ({ source: listing.source, tail: tail !== null })
    return timing.timeAsync(
      'read',
      async () => {
        const context = { ...reading(reference), atOnce }
        const [events, ofSubagents] = await Promise.all([
          tail ? source.readTail!(sessionId, context, tail) : source.read(sessionId, context),
          readSubagentEvents(sessionId, listing.source),
        ])
        return events && [...events, ...ofSubagents]
      },
      fields,
    )
  }

  async function readWhole(found: FoundSession, { deleting = false } = {}): Promise<SessionRead> {
    const events = await readSessionEvents(found, null, deleting)
    return { events: events ?? [], tail: null }
  }

  /** Reads a session from its last stored turn on, which may have gone on since. */
  async function readNews(found: FoundSession): Promise<SessionRead> {
    const state = store.getCollectState(found.listing.sessionId)
    const isOfNow = state?.source === found.listing.source && state.fingerprint.startsWith(foldVersion)
    const tail = isOfNow ? (state.tail as TailStart | null) : null
    if (found.whole || !tail || !found.source.readTail) return readWhole(found)
    const events = await readSessionEvents(found, tail)
    return events ? { events, tail } : readWhole(found)
  }

  /** Completes the first turn of a partial read with what only the whole session tells. */
  function carryTailValues(sessionId: string, summary: SessionSummary, fromTurnKey: number) {
    const stored = store.readTurnRow(sessionId, fromTurnKey)
    if (!stored) return
    summary.session.started_at = stored.session.started_at
    const [first] = summary.turns
    const { turn: before } = stored
    if (!before || first?.turn_key !== fromTurnKey) return
    first.idle_before_ms = before.idle_before_ms
    first.follows = before.follows
    if (first.cost_amount === null) {
      first.cost_amount = before.cost_amount
      first.cost_currency ??= before.cost_currency
    }
  }

  /**
   * The last stored turn, when nothing before it has changed. A transcript is read whole after each turn, and to write
   * all of a long session each time would block the event loop for longer and longer.
   */
  function findGrowth(sessionId: string, { session, turns }: SessionSummary): number | undefined {
    const stored = store.readTurnRows(sessionId)
    const before = stored?.turns.filter((turn) => turn.turn_key > 0) ?? []
    const last = before.pop()
    const next = turns[before.length]
    const goesOn =
      stored?.session.source === session.source &&
      last?.turn_key === next?.turn_key &&
      last?.started_at === next?.started_at &&
      before.every((turn, index) => isDeepStrictEqual(turn, turns[index]))
    return goesOn ? last?.turn_key : undefined
  }

  /**
   * Keeps what the new source doesn't tell about turns. An update log has neither tokens nor model of turns in a
   * terminal, and a transcript neither prompts of a chat nor what they have cost.
   */
  function keepKnown(sessionId: string, { turns }: SessionSummary) {
    const isIncomplete = (turn: TurnRow) => turn.usage_source === null || turn.cost_amount === null
    const first = turns.find((turn) => isIncomplete(turn) && turn.started_at !== null)
    if (!first) return
    const stored = store.readTurnRows(sessionId, first.started_at! - turnToleranceMs)
    for (const [turn, before] of matchTurns(turns, stored?.turns ?? [])) {
      const kept: (keyof TurnRow)[] = []
      if (turn.prompt_id === null) kept.push('prompt_id')
      if (turn.usage_source === null && before.usage_source !== null) kept.push(...usageColumns)
      if (turn.model_reported === null && before.model_reported !== null) kept.push(...modelColumns)
      if (turn.cost_amount === null) kept.push('cost_amount', 'cost_currency')
      Object.assign(turn, Object.fromEntries(kept.map((column) => [column, before[column]])))
    }
  }

  function countSessionVocabulary(sessionId: string, events: readonly InsightsEvent[], tail: TailStart | null) {
    timing.time('vocab-count', () => {
      const commands = events
        .filter((event) => event.type === 'tool_call' || event.type === 'block')
        // The turn from which the read began was counted before.
        .filter((event) => !tail || (event.turnKey ?? 0) > tail.turnKey)
        .flatMap((event) => (event.steps ? [{ ...event, steps: event.steps }] : []))
      const counts = countCommandVocabulary(commands, vocabulary, now())
      if (tail) store.addSessionVocab(sessionId, counts)
      else store.replaceSessionVocab(sessionId, counts)
      if (!isNoting || tail) return
      const subjects = { calls: [] as NotedSubject[], blocks: [] as NotedSubject[] }
      for (const event of commands) {
        const { steps } = event
        const subject = commandSubject(steps, vocabulary)
        if (event.type === 'tool_call') subjects.calls.push({ key: event.callKey, steps, subject })
        else subjects.blocks.push({ key: event.blockKey, steps, subject })
      }
      noted.set(sessionId, subjects)
    })
  }

  function fold(
    reference: SessionReference,
    events: readonly InsightsEvent[],
    reason: string,
    isTail = false,
  ): CollectedSession {
    const first = isTail ? events.find((event) => event.type === 'turn' && event.phase === 'start') : undefined
    const since = typeof first?.at === 'number' ? first.at - factMarginMs : undefined
    const fields = () => ({ events: events.length, for: reason })
    const begin = events.find((event) => event.type === 'turn')?.at
    const pauses = store.readPauses(begin ?? 0)
    const foldWithFacts = () => {
      const facts = parseSessionFacts(store.readFacts(reference.sessionId, since))
      const input = { reference, events, facts, vocabulary, pauses }
      const folded = timing.time('fold', () => foldSession(input), fields)
      return { ...folded, copied: store.findCopiedTurns(folded.summary), isPriced: facts.statuses.some(isCostBaseline) }
    }
    let { summary, fileEvents, copied, isPriced } = foldWithFacts()
    const paid = copied.reduce((sum, turn) => sum + turn.paid, 0)
    if (paid > 0 && !isPriced) {
      const value = costBaseline(paid)
      store.addFact(reference.sessionId, { kind: 'status', at: copied.at(-1)!.started_at!, value })
      ;({ summary, fileEvents, copied } = foldWithFacts())
    }
    keepKnown(reference.sessionId, summary)
    const keys = new Set<number | null>(copied.map((turn) => turn.turn_key))
    return {
      summary: withoutTurns(summary, copied),
      copied,
      ...(fileEvents && { fileEvents: fileEvents.filter((event) => !keys.has(event.turn_key)) }),
    }
  }

  return {
    isCurrent({ sessionId, source, fingerprint, activeAt }) {
      const state = store.getCollectState(sessionId)
      if (state?.source !== source || state.fingerprint !== `${foldVersion}${fingerprint}`) return false
      // What hooks report does not change the fingerprint.
      return source !== 'hooks' || state.collectedAt >= activeAt
    },
    referenceOf: resolveReference,
    find(source, listing, known) {
      if (!listing || listing.fingerprint === null || listing.activeAt < cutoff()) return undefined
      // Programs delete old transcripts, and hooks tell less than what was counted of one.
      const isLess = listing.source === 'hooks' && store.getCollectState(listing.sessionId)?.source === 'transcript'
      if (isLess) return undefined
      const reference = known ?? resolveReference(listing.sessionId)
      return reference && { source, listing, reference }
    },
    readWhole,
    async process(found, read = readNews(found), rewoundAt) {
      const { listing, reference } = found
      const { sessionId, source } = listing
      let { events, tail } = await read
      // It was deleted since it was listed. What is known of it stays.
      if (events.length === 0) return
      const write = () => {
        const { summary, fileEvents, copied } = fold(reference, events, 'session', tail !== null)
        dropExpired(summary, cutoff())
        if (!tail) {
          // The first count of a session also names its commands anew.
          const from = isNoting ? undefined : findGrowth(sessionId, summary)
          const isWritten = from !== undefined && store.replaceSessionTail(sessionId, from, summary, { fileEvents })
          if (!isWritten) store.replaceSession(summary, { fileEvents, rewoundAt, copied })
          return true
        }
        carryTailValues(sessionId, summary, tail.turnKey)
        return store.replaceSessionTail(sessionId, tail.turnKey, summary, { fileEvents })
      }
      if (!write()) {
        ;({ events, tail } = await readWhole(found))
        write()
      }
      const last = events.findLast((event) => event.type === 'turn' && event.phase === 'start')
      const position = last && 'position' in last ? last.position : undefined
      // A kill between the two would have the commands of the last turns counted again.
      store.transaction(() => {
        countSessionVocabulary(sessionId, events, tail)
        store.setCollectState(sessionId, {
          source,
          fingerprint: `${foldVersion}${listing.fingerprint!}`,
          collectedAt: now(),
          tail: last && position !== undefined ? { turnKey: last.turnKey, position } : null,
        })
      })
    },
    fold,

    noteSubjects: (on) => void (isNoting = on),
    learn() {
      store.learnVocabulary(now())
      vocabulary = store.readVocabulary()
    },
    takeRelabellings() {
      const changed = (subjects: NotedSubject[]) =>
        subjects.flatMap(({ key, steps, subject }): [string, string | null][] => {
          const renamed = commandSubject(steps, vocabulary)
          return renamed === subject ? [] : [[key, renamed ?? null]]
        })
      const relabellings = [...noted].map(([sessionId, { calls, blocks }]) => ({
        sessionId,
        calls: changed(calls),
        blocks: changed(blocks),
      }))
      noted.clear()
      return relabellings.filter(({ calls, blocks }) => calls.length + blocks.length > 0)
    },
  }
}

/** Removes what has expired of a session that is still used, so that it doesn't come back with the rest. */
function dropExpired(summary: SessionSummary, cutoff: number): void {
  const isKept = (time: number | null) => time === null || time >= cutoff
  summary.turns = summary.turns.filter((turn) => isKept(turn.started_at))
  summary.toolCalls = summary.toolCalls.filter(({ at }) => isKept(at))
  summary.requests = summary.requests.filter(({ at }) => isKept(at))
  summary.events = summary.events.filter(({ at }) => isKept(at))
  summary.blocks = summary.blocks.filter((block) => isKept(block.asked_at))
  summary.runs = summary.runs.filter((run) => isKept(run.started_at))
}
