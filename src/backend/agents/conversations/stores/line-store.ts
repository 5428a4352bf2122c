/*
 * Reads a growing file of JSON lines by byte offset, and tells whether what was read earlier is
 * still there. Opening checks the file against the `FileContent` remembered for its path, which
 * takes a new revision when the file was rewritten. Reads feed the bytes they see into that
 * content, so a later open can recognise them. The size is taken once at opening, so what is
 * appended afterwards waits for the next open. The store owns the file handle until it is
 * disposed.
 */
import type { Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { LruMap } from '#common/collections/lru-map.ts'
import { parseJson } from '#common/json/read.ts'
import { readLinesInRange, type LineSkip } from '#backend/foundation/files/lines-in-range.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { ConversationStore, StoredRecord } from './conversation-store.ts'
import { digestHead, FileContent, fingerprintOf, isStillProven } from './file-content.ts'

const followedFiles = 1024
/**
 * A path that has dropped out gets a new `FileContent` with another revision, so proofs made for
 * it earlier in this thread no longer hold.
 */
const contents = new LruMap<string, FileContent>(followedFiles)

/** Keeps a file's content known: somebody follows the file, and has found nothing new. */
export const keepFileKnown = (path: string): void => void contents.touch(path)

/** The longest last line that is looked at before it has its end. */
const longestOpenLine = 1024 * 1024

/** A file to which the program appends one record a line. Places are byte offsets. */
export async function openLineStore(path: string, lineSkip?: LineSkip): Promise<ConversationStore> {
  const file = await openOutsideFile(path)
  try {
    const status = await file.stat()
    const content = contents.get(path) ?? new FileContent()
    await content.check(file, status)
    // Whoever only looks at many files must not have those forgotten that are followed.
    const keep = () => contents.set(path, content)
    return storeOf(file, status, content, keep, lineSkip)
  } catch (err) {
    // No store exists yet that could close the file.
    await file.close()
    throw err
  }
}

function storeOf(
  file: FileHandle,
  status: Stats,
  content: FileContent,
  keep: () => void,
  lineSkip?: LineSkip,
): ConversationStore {
  const { size, mtimeMs: changedAt } = status
  return {
    size,
    settled: size,
    changedAt,
    digest: (place) => digestHead(file, place),
    proofs: {
      current: (place) => content.proofAt(place),
      async holds(proof, place) {
        // The revision alone decides about a proof from this thread. For another proof the file
        // itself is read, and on success the content is followed from `place`, so that later reads
        // extend it.
        const isProven = content.isProvenBy(proof)
        if (isProven !== undefined) return isProven
        if (place > size) return false
        const isSame = await isStillProven(file, proof, place)
        if (isSame) await content.startAt(file, status, place)
        return isSame
      },
      seal: (place) => fingerprintOf(file, place),
    },
    back: (place, bytes) => Math.max(0, place - bytes),
    async read(from, { to, bytes, isCut, wordsOnly }, onRecord) {
      keep()
      const limit = Math.min(to, size)
      let next = from
      // The end of the bytes read, which may run ahead of `next`, the end of the last reported
      // line. With `from` 0, `bytes` 100 and a first line of 300 bytes, `seen` reaches 100 while
      // `next` is still 0, so the read must go on.
      let seen = from
      const onLine = ({ line, ...place }: { line: string | null; start: number; end: number }) => {
        // A line that is null or does not parse still moves the place on, so the next read does
        // not meet it again.
        next = place.end
        const record = line === null ? undefined : parseJson(line)
        if (record !== undefined) onRecord({ ...place, record, bytes: place.end - place.start })
      }
      const { completed } = await readLinesInRange(file, from, limit, onLine, {
        alignToLine: isCut,
        // One line may be longer than what is wanted at once.
        shouldStop: () => next > from && seen - from >= bytes,
        onSkipped: onLine,
        ...(wordsOnly && { skip: lineSkip }),
        onBytes(read, offset) {
          content.note(status, read, offset)
          seen = offset + read.length
        },
      })
      const isDone = seen >= limit
      return completed || isDone || (next > from && seen - from >= bytes) ? { next, isDone } : null
    },
    async readOpen(from): Promise<StoredRecord[]> {
      if (from >= size || size - from > longestOpenLine) return []
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(size - from), 0, size - from, from)
      // Only the bytes that were read are decoded, since the rest of an `allocUnsafe` buffer holds
      // old memory.
      const text = buffer.toString('utf8', 0, bytesRead)
      const record = text.includes('\n') ? undefined : parseJson(text)
      return record === undefined ? [] : [{ start: from, end: size, record, bytes: size - from }]
    },
    [Symbol.asyncDispose]: () => file.close(),
  }
}
