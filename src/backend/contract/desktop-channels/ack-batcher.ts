import type { TerminalActionReceipt } from '#common/terminal/actions.ts'

/** Says that the actions of a producer were applied, from the first to the last number. */
export type AckRange = [producerId: string, firstSeq: number, lastSeq: number]

/** The outcome of an action that was not simply applied. */
export type ActionAnswer = { producerId: string; seq: number } & (
  | { receipt: TerminalActionReceipt }
  | { error: string }
)

/** Acknowledges applied terminal actions in ranges, so that a burst of keystrokes costs one message. */
export interface AckBatcher<Client> {
  applied(client: Client, producerId: string, seq: number): void
  /** Sends an answer at once, behind the acknowledgements that wait. */
  answer(client: Client, answer: ActionAnswer): void
  /** Answers the waiting ranges and forgets them, for a message that can carry them along. */
  take(client: Client): AckRange[]
  drop(client: Client): void
  dispose(): void
}

export function createAckBatcher<Client>({
  delayMs = 20,
  burst = 64,
  send,
}: {
  delayMs?: number
  burst?: number
  send: (client: Client, ranges: AckRange[], answer?: ActionAnswer) => void
}): AckBatcher<Client> {
  const waiting = new Map<Client, { ranges: AckRange[]; count: number; timer: NodeJS.Timeout }>()

  function take(client: Client) {
    const batch = waiting.get(client)
    clearTimeout(batch?.timer)
    waiting.delete(client)
    return batch?.ranges ?? []
  }

  function begin(client: Client) {
    const timer = setTimeout(() => send(client, take(client)), delayMs)
    timer.unref()
    const batch = { ranges: [], count: 0, timer }
    waiting.set(client, batch)
    return batch
  }

  return {
    applied(client, producerId, seq) {
      const batch = waiting.get(client) ?? begin(client)
      const last = batch.ranges.findLast(([producer]) => producer === producerId)
      if (last?.[2] === seq - 1) last[2] = seq
      else batch.ranges.push([producerId, seq, seq])
      if (++batch.count >= burst) send(client, take(client))
    },
    answer: (client, answer) => send(client, take(client), answer),
    take,
    drop: (client) => void take(client),
    dispose: () => [...waiting.keys()].forEach(take),
  }
}
