import type { AckRange } from '#contract/desktop-channels/ack-batcher.ts'

/** A message to any number of sockets. Its payload is serialised once, however many sockets get it. */
export class FanOutFrame {
  readonly type: string
  readonly data: unknown
  readonly #onSerialized: ((elapsedMs: number) => void) | undefined
  #payload: { json: string | undefined } | undefined
  #json: string | undefined

  constructor(type: string, data?: unknown, onSerialized?: (elapsedMs: number) => void) {
    this.type = type
    this.data = data
    this.#onSerialized = onSerialized
  }

  get payloadJson(): string | undefined {
    if (!this.#payload) {
      const startedAt = performance.now()
      this.#payload = { json: JSON.stringify(this.data) as string | undefined }
      this.#onSerialized?.(performance.now() - startedAt)
    }
    return this.#payload.json
  }

  /** The length of the payload's text. */
  get units(): number {
    return this.payloadJson?.length ?? 0
  }

  get json(): string {
    return (this.#json ??= this.#assemble())
  }

  /** The text of the message with acknowledgements. Every socket has its own, so the text isn't kept. */
  withAcks(acks: readonly AckRange[]): string {
    return this.#assemble(`,"acks":${JSON.stringify(acks)}`)
  }

  #assemble(tail = ''): string {
    const data = this.payloadJson === undefined ? '' : `,"data":${this.payloadJson}`
    return `{"type":${JSON.stringify(this.type)}${data}${tail}}`
  }
}
