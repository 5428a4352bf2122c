import type { ScrollControls } from '#ui/session/transcript/rows/scroll-controls.ts'

export interface SpokenReply {
  messageId: string
  markdown: string
}

export interface ReadAloudRequest {
  /** The reply that is read first. */
  anchor: { sessionId: string; messageId: string }
  /** That reply and those after it. */
  queue: readonly SpokenReply[]
  /** Where to begin in the first one's markdown. */
  startOffset?: number
}

/** A transcript that can show which words are being spoken. */
export interface SpokenTranscript {
  sessionId: string
  root: HTMLElement
  controls: ScrollControls
  /** The place of a message in the list; -1 when it isn't there. */
  findIndex: (messageId: string) => number
}

/** Speaks the agents' replies. */
export interface ReadAloudEngine {
  read(request: ReadAloudRequest): void
  stop(): void
  /** Answers how to take the transcript away again. */
  follow(transcript: SpokenTranscript): () => void
}
