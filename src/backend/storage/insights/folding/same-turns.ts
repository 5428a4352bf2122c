import type { TurnRow } from '../store/rows.ts'

/** The features by which a turn is recognised in another source. */
export type TurnMark = Pick<TurnRow, 'prompt_id' | 'started_at' | 'prompt_chars'>

/**
 * How far apart two sources may time a turn's beginning: Orvane notes a prompt when it sends it, and a program only
 * once it has started and received it.
 */
const toleranceMs = 30_000

/**
 * Finds the same turns in two sources, such as a program's transcript and the log of a chat, or a conversation and its
 * fork. Each turn is matched once. `isOnTime`: both sources give exactly the same times.
 */
export function matchTurns<Turn extends TurnMark, Other extends TurnMark>(
  turns: readonly Turn[],
  others: readonly Other[],
  isOnTime: (turn: Turn, other: Other) => boolean = () => false,
): Map<Turn, Other> {
  const found = new Map<Turn, Other>()
  const free = new Set(others)
  const take = (turn: Turn, other: Other | undefined) => {
    if (!other || !free.delete(other)) return
    found.set(turn, other)
  }

  const byPrompt = new Map(others.flatMap((other) => (other.prompt_id === null ? [] : [[other.prompt_id, other]])))
  const byStart = new Map(others.flatMap((other) => (other.started_at === null ? [] : [[other.started_at, other]])))
  for (const turn of turns) if (turn.prompt_id !== null) take(turn, byPrompt.get(turn.prompt_id))
  for (const turn of turns) {
    const other = turn.started_at === null || found.has(turn) ? undefined : byStart.get(turn.started_at)
    if (other && !isOtherPrompt(turn, other)) take(turn, other)
  }

  const rest = Map.groupBy(free, (other) => other.prompt_chars)
  for (const turn of turns) {
    const { started_at: at, prompt_chars: chars } = turn
    if (found.has(turn) || at === null || chars === null) continue
    let nearest: Other | undefined
    let distance = toleranceMs
    for (const other of rest.get(chars) ?? []) {
      if (other.started_at === null || !free.has(other)) continue
      if (isOtherPrompt(turn, other) || isOnTime(turn, other)) continue
      const apart = Math.abs(other.started_at - at)
      if (apart <= distance) [nearest, distance] = [other, apart]
    }
    take(turn, nearest)
  }
  return found
}

const isOtherPrompt = (one: TurnMark, other: TurnMark) =>
  one.prompt_id !== null && other.prompt_id !== null && one.prompt_id !== other.prompt_id

export const turnToleranceMs = toleranceMs
