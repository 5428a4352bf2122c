/*
 * Turns the transcripts of agent programs into what the insights count, in two ways. The session
 * listing finds a session's file through the database and replays its updates and facts to the
 * caller, with times in milliseconds and the place each came from. The subagent reader finds the
 * runs that a session started, replays each file that is new or changed, and returns one event for
 * the run followed by its model requests. Both look adapters up at the time of the call and answer
 * with an empty or not-found result when a session, adapter or file is unknown.
 */
import { stat } from 'node:fs/promises'
import { LruMap } from '#common/collections/lru-map.ts'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import { classifyToolError } from '#backend/agents/adapters/claude-code/transcripts/tools/tool-errors.ts'
import type { SubagentTranscript } from '#backend/agents/adapters/members/transcripts.ts'
import { kindOf } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import { resumeHandleOf } from '#backend/agents/sessions/manager/records/stored-conversation.ts'
import type { TranscriptFiles } from '#backend/agents/sessions/manager/ports/transcript-files.ts'
import { replayTimedTranscript } from '#backend/agents/conversations/timed-replay.ts'
import type { ConversationReader } from '#backend/agents/conversations/told-record.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ConversationRef, Position } from '#backend/storage/conversations/conversation-reader.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { sumUsage } from '#backend/storage/insights/folding/conversation-fold.ts'
import type { InsightsEvent, SubagentRunEvent } from '#backend/storage/insights/folding/events.ts'
import { createModelRequestCollector } from '#backend/storage/insights/folding/model-requests.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import { lengthOf, type Interval } from '#backend/storage/insights/folding/work-times.ts'
import type { SubagentReader } from '#backend/storage/insights/service/session-collector.ts'
import type { RolloutLinkCache } from '#backend/storage/insights/sources/rollout-links.ts'
import type { TerminalSession, TerminalSessions } from '#backend/storage/insights/sources/terminal-source.ts'

/** What the insights learn from the transcripts that agent programs write. */

interface Neighbours {
  reader: ConversationReader
  db: AppDatabase
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
}

/**
 * A time that cannot be parsed gives NaN, which `|| null` turns into null, so callers have one
 * case of an unknown time to handle.
 */
const millisecondsOf = (at: string | null) => (at === null ? null : Date.parse(at) || null)

export function createTerminalSessionListing({ db, reader, logger, getAdapterMap }: Neighbours): TerminalSessions {
  // Gives undefined if the session has no row, its adapter has no external transcripts, or no path
  // is known; stat and replay both rest on this check.
  function refOf({ sessionId, filePath: path }: TerminalSession): ConversationRef | undefined {
    const row = db.getSessionMetadata(sessionId)
    const isKnown = row && getAdapterMap().get(row.adapterId)?.externalTranscripts !== undefined
    return isKnown && path ? { adapterId: row.adapterId, conversationId: resumeHandleOf(row) ?? '', path } : undefined
  }

  return {
    sessions(which) {
      return db.listSearchTerminalSessions(which).map((row) => {
        const { id, adapterId, accountId, resumeHandle, platformSessionId } = row
        // An empty resume handle falls back to the platform's id as well, since `||` is used and
        // not `??`. The path in the feed's checkpoint goes before the one saved on its own.
        const key = { adapterId, accountId, platformSessionId: resumeHandle || platformSessionId! }
        return {
          sessionId: id,
          filePath: db.getTranscriptFeedCheckpoint(key)?.filePath ?? db.getTranscriptPath(key) ?? undefined,
        }
      })
    },
    async stat(session) {
      // The reader is asked, not the file system, so size and time are those by which it tells
      // changes itself.
      const ref = refOf(session)
      const [found] = ref ? await reader.listChanges([ref]) : []
      return found ? { size: found.size, mtimeMs: found.changedAt } : undefined
    },
    // The span from creation to last activity is told just for sessions that have messages;
    // without them there is no span to give.
    hookSpan(sessionId) {
      const row = db.getSessionMetadata(sessionId)
      return row?.hasMessages ? { first: Date.parse(row.createdAt), last: Date.parse(row.lastActiveAt) } : undefined
    },
    async replay(session, from, onUpdate, onFacts) {
      const ref = refOf(session)
      if (!ref) return { status: 'not-found', truncated: false, seal: async () => null }
      // Updates arrive without their place, so onPlace stores it here and the update callback
      // passes on the latest one. Facts bring their own start and do not need it.
      let place = 0
      const { status, truncated, position } = await replayTimedTranscript(
        reader,
        ref,
        logger,
        (update, at) => onUpdate(update, millisecondsOf(at), place),
        {
          after: from as Position | undefined,
          onPlace: (start) => (place = start),
          onFacts: (facts, at, start) => onFacts(facts, millisecondsOf(at), start),
        },
      )
      // What lies before the end is known to be what was read, and so is all before any earlier place.
      const seal = async (start: number) => position && (await reader.seal(ref, position, start).catch(() => null))
      // A seal that fails resolves to null and does not reject, so a replay that went well stays
      // usable without one.
      return { status, truncated, seal }
    },
    toolErrorKind,
  }
}

/** How a call ended that has not really failed: the person refused or stopped it. */
function toolErrorKind({ rawOutput }: JsonRecord): string | undefined {
  // The text is the raw output itself or, when that is an object, its error field.
  const kind = classifyToolError(textOf(rawOutput) ?? textOf(recordOf(rawOutput)?.error) ?? '')
  // 'rejected' keeps its name and 'interrupted' becomes 'cancelled'; other kinds give undefined.
  return kind === 'rejected' ? kind : kind === 'interrupted' ? 'cancelled' : undefined
}

/**
 * The number of runs kept by one reader, counted over all the sessions it is asked about.
 */
const cachedRuns = 256
/** The longest pause that counts as work; a longer one is waiting. */
const longestActiveGapMs = 5 * 60_000

export function createSubagentReader(
  neighbours: Neighbours & { files: Pick<TranscriptFiles, 'locate'>; links: RolloutLinkCache },
): SubagentReader {
  const { db, getAdapterMap, files, links } = neighbours
  /**
   * The events of runs that were read. They are asked for after every turn, and the runs of earlier turns have not
   * changed.
   */
  const cache = new LruMap<string, InsightsEvent[]>(cachedRuns)

  return async (sessionId) => {
    const row = db.getSessionMetadata(sessionId)
    const platformSessionId = row && resumeHandleOf(row)
    const transcripts = row && getAdapterMap().get(row.adapterId)?.externalTranscripts
    if (!platformSessionId || !transcripts?.locateSubagents) return []
    const path = await files.locate({ ...row, platformSessionId, cwd: row.worktreePath })
    const events: InsightsEvent[][] = []
    // Without a transcript of the session itself there is nothing to find its runs from, so the
    // loop gets an empty list.
    for (const run of path ? await transcripts.locateSubagents(platformSessionId, path, { links }) : []) {
      // A run whose file is gone is passed over, and the other runs are still told.
      const status = await stat(run.filePath).catch(() => undefined)
      if (!status) continue
      // Size and time are part of the key, so a file that grew from 100 to 150 bytes is read
      // again, and so is a run whose found details changed. The old entry stays until the map
      // drops it.
      const key = JSON.stringify([sessionId, run, status.size, status.mtimeMs])
      const ofRun = cache.get(key) ?? (await readRun(neighbours, sessionId, row.adapterId, run))
      cache.set(key, ofRun)
      events.push(ofRun)
    }
    // The array is new but the events are the cached ones, so callers must not change them.
    return events.flat()
  }
}

/**
 * Replays one run's file while noteTime and onFacts fill in the shared `run`, `intervals` and
 * `requests`; the events are put together when the replay has ended.
 */
async function readRun(
  { reader, logger }: Neighbours,
  sessionId: string,
  adapterId: string,
  found: SubagentTranscript,
) {
  const {
    filePath,
    runKey,
    parentRunKey,
    parentCallId: parentCallKey,
    type: subagentType,
    spawnedAt,
    callKeyPrefix,
  } = found
  const base = { sessionId, runKey, parentCallKey, fromFile: true } as const
  const requests = createModelRequestCollector({ base, callKeyPrefix })
  const times = { startedAt: null, endedAt: null, activeMs: null }
  const run: SubagentRunEvent = { ...base, type: 'subagent_run', parentRunKey, subagentType, spawnedAt, ...times }
  const intervals: Interval[] = []
  let toolCalls = 0

  // Joins times into stretches of work. Updates at minutes 0, 2, 4 and 12 give [0, 4] and [12,
  // 12], because the pause of 8 minutes is over the limit of 5. A time earlier than the last one
  // joins the current stretch without moving its end back.
  function noteTime(time: string | null) {
    const at = millisecondsOf(time)
    if (at === null) return
    const working = intervals.at(-1)
    if (working && at - working[1] <= longestActiveGapMs) working[1] = Math.max(working[1], at)
    else intervals.push([at, at])
    run.startedAt ??= at
    run.endedAt = Math.max(at, run.endedAt ?? at)
  }

  function onFacts(facts: TurnFacts, at: string | null) {
    // Facts without a model leave the last known one in place.
    run.modelId = facts.model?.id ?? run.modelId
    requests.add(facts, millisecondsOf(at))
  }

  const { status } = await replayTimedTranscript(
    reader,
    { adapterId, conversationId: runKey, path: filePath, isSubagent: true },
    logger,
    (update, at) => {
      noteTime(at)
      // Counted even when the update has no time, which noteTime ignores.
      if (kindOf(update) === 'tool_call') toolCalls++
    },
    { onFacts },
  )
  // A replay that did not succeed gives no events, so half-read counts never reach the totals.
  if (status !== 'ok') return []
  const made = requests.events()
  // With no known times activeMs is null, meaning unknown, and not 0.
  const active = { intervals, activeMs: intervals.length > 0 ? lengthOf(intervals) : null }
  // The run's request count and usage come from the same list that follows it, so the two agree.
  return [
    { ...run, ...active, toolCalls, requests: made.length, usage: sumUsage(made.map(({ usage }) => usage)) },
    ...made,
  ]
}
