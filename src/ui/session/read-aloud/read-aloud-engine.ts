import type { ScrollControls } from '#ui/session/transcript/rows/scroll-controls.ts'

export interface SpokenReply {
  messageId: string
  markdown: string
}

export interface ReadAloudRequest {
  /** The reply at which the reading begins. */
  anchor: { sessionId: string; messageId: string }
  /** That reply and the ones after it. */
  queue: readonly SpokenReply[]
  /** The position in the first reply's markdown from which it is read. */
  startOffset?: number
}

/** A transcript that marks the words that are being spoken. */
export interface SpokenTranscript {
  sessionId: string
  root: HTMLElement
  controls: ScrollControls
  /** The index of a message in the list, or -1. */
  findIndex: (messageId: string) => number
}

/** Reads agents' replies aloud. */
export interface ReadAloudEngine {
  read(request: ReadAloudRequest): void
  stop(): void
  /** Registers a transcript in which the spoken words are marked, until the answered function is called. */
  follow(transcript: SpokenTranscript): () => void
}
