import type { TranscriptEntry } from './entries.ts'

export interface TurnMarkers {
  latestUserId: string | null
  latestAssistantId: string | null
  /** The id of the reply that the agent is still continuing. */
  continuedAssistantId: string | null
  /** The ids of the prompts that have a time above them. */
  dividerIds: ReadonlySet<string>
}

/** A prompt that follows after a longer pause than this gets a time above it. */
const dividerGapMs = 30 * 60_000

/** Whether a row belongs to the agent's own turn: not those of subagents and of the back end. */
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
