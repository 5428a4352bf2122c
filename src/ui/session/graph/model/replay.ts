import type { AgentGraphTurn } from './session-turns.ts'

/** Collects the times at which something began or ended. Each is a frame of the replay. */
export interface ReplayCursor {
  /** The frames up to this time are known. */
  after: number
}

export const replayStart: ReplayCursor = { after: -Infinity }

type TurnsBySession = ReadonlyMap<string, readonly AgentGraphTurn[]>

const timeOf = (text: string | undefined) => Date.parse(text ?? '')

/** The frames since the cursor, and the cursor for the next call. */
export function stepReplay(turns: TurnsBySession, { after }: ReplayCursor): { frames: number[]; next: ReplayCursor } {
  const times = new Set<number>()
  for (const { startedAt, toolCalls } of [...turns.values()].flat()) {
    if (startedAt !== null) times.add(startedAt)
    for (const { timestamp, completedAt } of toolCalls) {
      times.add(timeOf(timestamp))
      times.add(timeOf(completedAt))
    }
  }
  const frames = [...times].filter((time) => time > after).toSorted((a, b) => a - b)
  return { frames, next: { after: frames.at(-1) ?? after } }
}

/** The turns as they were at a time: what began later is left out, and what ended later is still running. */
export function turnsAsOf(turns: TurnsBySession, time: number): Map<string, AgentGraphTurn[]> {
  const hadBegun = (at: string | undefined) => !(timeOf(at) > time)
  const shown = [...turns].map(([sessionId, own]): [string, AgentGraphTurn[]] => [
    sessionId,
    own
      .filter(({ startedAt }) => startedAt === null || startedAt <= time)
      .map((turn) => ({
        ...turn,
        attention: [],
        toolCalls: turn.toolCalls
          .filter(({ timestamp }) => hadBegun(timestamp))
          .map((call) => (timeOf(call.completedAt) > time ? { ...call, status: 'in_progress' } : call)),
      })),
  ])
  return new Map(shown)
}
