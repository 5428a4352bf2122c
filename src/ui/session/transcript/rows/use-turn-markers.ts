import { useMemo } from 'react'
import type { TranscriptEntry } from '../stream/entries.ts'
import { latestTurnMarkers, type TurnMarkers } from '../stream/turn-markers.ts'

/** The markers of the latest turn. The object stays the same while they are equal, so that rows don't render again. */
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
  const dividers = useSteadySet(dividerIds)
  return useMemo(
    () => ({ latestUserId, latestAssistantId, continuedAssistantId, dividerIds: dividers, counts }),
    [latestUserId, latestAssistantId, continuedAssistantId, dividers, counts],
  )
}

/** The ids of the last reply of each finished turn. */
export function useTurnReplies(entries: readonly TranscriptEntry[], turnActive: boolean): ReadonlySet<string> {
  return useSteadySet(useMemo(() => findTurnReplies(entries, turnActive), [entries, turnActive]))
}

function findTurnReplies(entries: readonly TranscriptEntry[], turnActive: boolean): ReadonlySet<string> {
  const replies = new Set<string>()
  let last: string | undefined
  const endTurn = () => {
    if (last !== undefined) replies.add(last)
    last = undefined
  }
  for (const { type, id, parentToolCallId } of entries) {
    if (type === 'user') endTurn()
    else if (type === 'assistant' && parentToolCallId === undefined) last = id
  }
  if (!turnActive) endTurn()
  return replies
}

/** Answers the previous set while the members are the same. */
function useSteadySet(members: ReadonlySet<string>): ReadonlySet<string> {
  const text = [...members].join('\n')
  return useMemo(() => new Set(text ? text.split('\n') : []), [text])
}
