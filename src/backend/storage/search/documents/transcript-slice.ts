import type { FileHandle } from 'node:fs/promises'
import { parseJson } from '#common/json/read.ts'
import { readLinesInRange, type LineRecord, type LineSkip } from '#backend/foundation/files/lines-in-range.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TranscriptDoc } from '../index/source-docs.ts'
import { createTranscriptLineTranslator, type TranscriptLineTranslator } from './line-translator.ts'
import { createMessageBuilder, type MessageBuilder } from './message-builder.ts'
import { digestHead, openTranscript, readBytes } from './transcript-file.ts'
import type { TranscriptReader } from './transcript-reader.ts'

/** What to read of a transcript file, as it was planned. */
export interface FileReadRequest {
  sessionId: string
  adapterId: string
  platformSessionId: string
  path: string
  /** What is before this offset is stored already. */
  from: number
  /** The file's size. The read ends there. */
  size: number
  mtimeMs: number
  /** What the first bytes must still be. */
  headHash: string | null
  /** Nothing more will be added, so the last message is whole as it stands. */
  toEnd: boolean
  /** Nobody is writing, so a last line may lack its line feed. */
  closesTrailingLine: boolean
  /** The size when the agent's last turn ended. */
  turnEndedAt?: number
}

export interface FileReadState extends Pick<
  FileReadRequest,
  'from' | 'size' | 'toEnd' | 'closesTrailingLine' | 'turnEndedAt'
> {
  position: number
  translator: TranscriptLineTranslator
  lineSkip: LineSkip | undefined
  builder: MessageBuilder
  docs: TranscriptDoc[]
}

export interface TranscriptSlice {
  docs: TranscriptDoc[]
  /** Everything before this offset is in the documents, now or from an earlier read. */
  indexedTo: number
  headHash: string
}

export type FileReadOutcome =
  | { kind: 'read'; indexedTo: number; headHash: string }
  | { kind: 'missing' }
  /** It was cut or rewritten and has to be read from the start. */
  | { kind: 'changed' }
  /** Nobody wants the result any more. */
  | { kind: 'abandoned' }

export function createFileReadState(
  request: FileReadRequest,
  reader: TranscriptReader,
  logger: ScopedLogger,
): FileReadState {
  const { from, size, toEnd, closesTrailingLine, turnEndedAt, platformSessionId } = request
  return {
    from,
    position: from,
    size,
    toEnd,
    closesTrailingLine,
    turnEndedAt,
    translator: createTranscriptLineTranslator(reader, platformSessionId, logger),
    lineSkip: reader.lineSkip,
    builder: createMessageBuilder(reader.hostBlockTags),
    docs: [],
  }
}

/**
 * Reads the messages that are complete. Those of a turn that is still running are left for a later read, which begins
 * again with the prompt of that turn.
 */
export async function readTranscriptSlice(
  file: FileHandle,
  state: FileReadState,
  shouldStop: () => boolean,
): Promise<TranscriptSlice | 'gone' | 'truncated'> {
  const { from, size, toEnd, closesTrailingLine, turnEndedAt, translator, builder, docs } = state
  /** Where a new turn began after the one that ended. */
  let newTurn: number | null = null

  const collect = () => {
    for (const { role, offset, at, body } of builder.take()) docs.push({ role, ordinal: offset, rowId: null, at, body })
  }
  const readLine = (line: LineRecord) => {
    state.position = line.end
    const translated = translator.translate(line)
    if (translated) builder.push(translated)
    collect()
    const userStart = builder.lastUserStart
    if (turnEndedAt !== undefined && newTurn === null && userStart !== null && userStart >= turnEndedAt) {
      newTurn = userStart
    }
  }

  const { completed } = await readLinesInRange(file, state.position, size, readLine, {
    shouldStop,
    skip: state.lineSkip,
    onSkipped: ({ end }) => (state.position = end),
  })
  if (shouldStop()) return 'gone'
  if (!completed) return 'truncated'

  if (toEnd && closesTrailingLine && state.position < size) {
    const start = state.position
    const bytes = await readBytes(file, start, size)
    if (shouldStop()) return 'gone'
    if (bytes.length < size - start) return 'truncated'
    const line = bytes.toString('utf8')
    if (line.trim() === '' || parseJson(line) !== undefined) readLine({ line, start, end: size })
  }

  let indexedTo = builder.lastUserStart ?? from
  if (newTurn !== null && !toEnd) indexedTo = newTurn
  else if (toEnd || turnEndedAt !== undefined) {
    builder.finish()
    collect()
    indexedTo = state.position
  }
  const headHash = await digestHead(file, indexedTo)
  if (shouldStop()) return 'gone'
  return { docs: docs.filter(({ ordinal }) => ordinal < indexedTo), indexedTo, headHash }
}

export async function readTranscriptFileSlice(
  request: FileReadRequest,
  reader: TranscriptReader,
  logger: ScopedLogger,
  shouldStop: () => boolean,
): Promise<{ outcome: FileReadOutcome; docs: TranscriptDoc[] }> {
  const without = (kind: 'missing' | 'changed' | 'abandoned') => ({ outcome: { kind }, docs: [] })
  const file = await openTranscript(request.path)
  if (!file) return without('missing')
  try {
    const { size } = await file.stat()
    if (shouldStop()) return without('abandoned')
    if (size < request.size) return without('changed')
    if (request.headHash !== null && (await digestHead(file, request.from)) !== request.headHash) {
      return without('changed')
    }
    const slice = await readTranscriptSlice(file, createFileReadState(request, reader, logger), shouldStop)
    if (slice === 'gone') return without('abandoned')
    if (slice === 'truncated') return without('changed')
    const { docs, indexedTo, headHash } = slice
    return { outcome: { kind: 'read', indexedTo, headHash }, docs }
  } finally {
    await file.close()
  }
}
