/*
 * Reads one range of bytes through an open handle, and takes the size and modification time from
 * that same handle. Failures to open, stat or read are converted by toFileError.
 */
import { basename } from 'node:path'
import type { FileRange, FileWindow } from '#contract/requests/file-bytes.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { toFileError } from './file-errors.ts'
import { resolveFilePath } from './path-facts.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'

/** The largest part that one call reads. */
const maxWindowBytes = 64 * 1024 * 1024

/** Reads a part of a file. When the file ends earlier, or shrinks meanwhile, the answer is shorter. */
export async function readFileWindow(path: string, range: FileRange): Promise<FileWindow> {
  const resolved = resolveFilePath(path)
  const file = await openOutsideFile(resolved).catch(refuse)
  try {
    const { size, mtimeMs } = await file.stat()
    const start = Math.min(range.start, size)
    // A file of 100 bytes, read from 90 with maxBytes 50, gets a buffer of 10. A start past the
    // end was cut to the size, so the buffer is empty then.
    const bytes = new Uint8Array(Math.min(range.maxBytes, size - start, maxWindowBytes))
    let length = 0
    // One read may deliver less than was asked. Zero bytes mean the end, and without the break a
    // file that shrank would loop forever.
    while (length < bytes.length) {
      const { bytesRead } = await file.read(bytes, length, bytes.length - length, start + length)
      if (bytesRead === 0) break
      length += bytesRead
    }
    return {
      name: basename(resolved),
      mimeType: mimeTypeOf(resolved),
      totalBytes: size,
      start,
      end: start + length,
      mtimeMs,
      bytes: bytes.subarray(0, length),
    }
  } catch (err) {
    throw toFileError(err)
  } finally {
    // A failed close must not replace the answer or the earlier error.
    await file.close().catch(() => {})
  }
}

function refuse(err: unknown): never {
  throw toFileError(err)
}
