export interface OutputPayload {
  terminalId: string
  data: string
}

export interface OutputCoalescerOptions<Payload extends OutputPayload> {
  /** Output of a terminal that was quiet for this long is sent at once. What follows waits no longer than this. */
  delayMs?: number
  /** The most characters in one batch. */
  maxChars?: number
  /** Adds `next` to what is queued. Answers false when the two don't belong together. */
  absorb?: (queued: Payload, next: Payload) => boolean
}

/** Sends terminal output in few and large pieces, without holding up the echo of a key. */
export interface OutputCoalescer<Recipient, Payload extends OutputPayload> {
  enqueue(recipients: readonly Recipient[], payload: Payload): void
  flush(): void
  /** Ends the coalescer. What is queued is lost. */
  dispose: () => void
}

function appendData(queued: OutputPayload, next: OutputPayload): boolean {
  queued.data += next.data
  return true
}

export function createOutputCoalescer<Recipient, Payload extends OutputPayload>(
  sink: (recipients: readonly Recipient[], payload: Payload) => void,
  { delayMs = 8, maxChars = 65_536, absorb = appendData }: OutputCoalescerOptions<Payload> = {},
): OutputCoalescer<Recipient, Payload> {
  let queue: { recipients: readonly Recipient[]; payload: Payload }[] = []
  let queuedChars = 0
  let timer: NodeJS.Timeout | undefined
  const queuedTerminals = new Set<string>()
  /** When output of each terminal was last sent. */
  const sentAt = new Map<string, number>()

  function forgetQuiet(now: number) {
    for (const [terminalId, at] of sentAt) if (now - at >= delayMs) sentAt.delete(terminalId)
  }
  function reset() {
    clearTimeout(timer)
    timer = undefined
    queue = []
    queuedChars = 0
    queuedTerminals.clear()
  }

  const coalescer: OutputCoalescer<Recipient, Payload> = {
    enqueue(recipients, payload) {
      if (recipients.length === 0) return
      const { terminalId, data } = payload
      const now = performance.now()
      if (!queuedTerminals.has(terminalId) && now - (sentAt.get(terminalId) ?? -Infinity) >= delayMs) {
        forgetQuiet(now)
        sentAt.set(terminalId, now)
        return sink(recipients, payload)
      }
      if (queuedChars > 0 && queuedChars + data.length > maxChars) coalescer.flush()
      const last = queue.at(-1)
      const isJoined =
        last?.payload.terminalId === terminalId &&
        isSameList(last.recipients, recipients) &&
        absorb(last.payload, payload)
      if (!isJoined) {
        queue.push({ recipients, payload: { ...payload } })
        queuedTerminals.add(terminalId)
      }
      queuedChars += data.length
      if (queuedChars >= maxChars) coalescer.flush()
      else timer ??= setTimeout(() => coalescer.flush(), delayMs)
    },
    flush() {
      const [batch, terminals] = [queue, [...queuedTerminals]]
      reset()
      if (batch.length === 0) return
      const now = performance.now()
      forgetQuiet(now)
      for (const terminalId of terminals) sentAt.set(terminalId, now)
      for (const { recipients, payload } of batch) sink(recipients, payload)
    },
    dispose() {
      reset()
      sentAt.clear()
    },
  }
  return coalescer
}

const isSameList = <Item>(one: readonly Item[], other: readonly Item[]) =>
  one === other || (one.length === other.length && one.every((item, at) => item === other[at]))
