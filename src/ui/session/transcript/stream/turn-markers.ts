import type { TranscriptEntry } from './entries.ts'

export interface TurnMarkers {
  latestUserId: string | null
  latestAssistantId: string | null
  /** The reply that still goes on. */
  continuedAssistantId: string | null
  /** The prompts above which the time is shown. */
  dividerIds: ReadonlySet<string>
}

/** A conversation that rested this long has its time shown when it goes on. */
const dividerGapMs = 30 * 60_000

/** What subagents do, and what the back end says in between, is no part of the agent's turn. */
const countsForTurn = ({ type, parentToolCallId }: TranscriptEntry) =>
  parentToolCallId === undefined && type !== 'system' && type !== 'shared_context'

export function latestTurnMarkers(
  rows: readonly TranscriptEntry[],
  { turnActive, continuing }: { turnActive: boolean; continuing: boolean },
  counts: (row: TranscriptEntry) => boolean = countsForTurn,
): TurnMarkers {
  let latestUserId: string | null = null
  let latestAssistantId: string | null = null
  let continuedAssistantId: string | null = null
  let lastTime: number | null = null
  const dividerIds = new Set<string>()
  for (const row of rows) {
    const time = Date.parse(row.timestamp ?? '')
    if (row.type === 'user') {
      latestUserId = row.id
      continuedAssistantId = null
      if (Number.isNaN(time)) continue
      if (lastTime === null || time - lastTime >= dividerGapMs) dividerIds.add(row.id)
      lastTime = time
    } else if (!counts(row)) {
      continue
    } else if (row.type === 'assistant') {
      latestAssistantId = continuedAssistantId = row.id
      if (!Number.isNaN(time)) lastTime = time
    } else if (turnActive) {
      continuedAssistantId = null
    }
  }
  return {
    latestUserId,
    latestAssistantId: turnActive ? null : latestAssistantId,
    continuedAssistantId: continuing ? continuedAssistantId : null,
    dividerIds,
  }
}
