import type { TranscriptReaders } from '../documents/transcript-reader.ts'

/** How the search worker reads the transcripts of each agent program, by adapter id. */
export const transcriptReaders: TranscriptReaders = {}
