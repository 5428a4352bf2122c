import { useMemo } from 'react'
import type { TranscriptEntry } from '../stream/entries.ts'
import { latestTurnMarkers, type TurnMarkers } from '../stream/turn-markers.ts'

/** The markers of the latest turn. They stay the same object while they say the same, so that rows aren't drawn anew. */
export function useTurnMarkers(
  entries: readonly TranscriptEntry[],
  turnActive: boolean,
  continuing: boolean,
  counts?: (entry: TranscriptEntry) => boolean,
): TurnMarkers & { counts: typeof counts } {
  const { latestUserId, latestAssistantId, continuedAssistantId, dividerIds } = useMemo(
    () => latestTurnMarkers(entries, { turnActive, continuing }, counts),
    [entries, turnActive, continuing, counts],
  )
  const dividers = [...dividerIds].join('\n')
  return useMemo(
    () => ({
      latestUserId,
      latestAssistantId,
      continuedAssistantId,
      dividerIds: new Set(dividers ? dividers.split('\n') : []),
      counts,
    }),
    [latestUserId, latestAssistantId, continuedAssistantId, dividers, counts],
  )
}
