import type { ResumeSource } from '#common/session/record.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'

/** Where an agent program keeps the transcript of a conversation. */
export interface TranscriptSource {
  adapterId: string
  /** The program's own id of the conversation. */
  platformSessionId: string
  cwd: string
  accountId: string | null
  transcriptPath?: string
  conversationScope?: string
  resumeSource?: ResumeSource
  /**
   * Set for a session that has no other record of the conversation. Its transcript is kept, and can be read when the
   * program has deleted it.
   */
  sessionId?: string
}

export interface TranscriptRead {
  /** The epoch of the log; null when there was nothing to read. */
  epoch: string | null
  log: SequencedUpdate[]
  /** `ok`, or why the transcript could not be read. */
  transcriptStatus: string
  /** Only the end of the transcript was read. */
  transcriptTruncated: boolean
}

/** Reads the transcripts that agent programs write as the updates of a session. */
export interface TranscriptFiles {
  /** Reads a transcript, as much of its end as is shown at once. */
  read(source: TranscriptSource): Promise<TranscriptRead>
  locate(source: TranscriptSource): Promise<string | undefined>
  readWhole(source: TranscriptSource, path: string): Promise<TranscriptRead>
  /** When this conversation was last written to, in milliseconds; Infinity when that can't be told. */
  changedAt(source: TranscriptSource, path: string): Promise<number>
}

/** Reads transcripts, and keeps those of sessions in terminals, whatever the program does with its own. */
export interface KeptTranscriptFiles extends TranscriptFiles {
  /** Gives a program the transcript back that it has deleted, so that it can go on with the conversation. */
  restore(source: TranscriptSource): Promise<void>
}
