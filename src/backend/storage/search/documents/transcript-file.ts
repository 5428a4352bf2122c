import { createHash } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'

const headBytes = 4096

/** Null when there is no such file; any other failure is the caller's to report. */
export async function openTranscript(path: string): Promise<FileHandle | null> {
  try {
    return await openOutsideFile(path)
  } catch (err) {
    if (isMissingFile(err)) return null
    throw err
  }
}

/** It was moved or deleted, perhaps while it was being read. */
export function isMissingFile(err: unknown): boolean {
  return ['ENOENT', 'ENOTDIR', 'ESTALE'].includes(codeOf(err) ?? '')
}

/** Of the first bytes, at most `indexedTo`: a file that grows keeps it, one that is rewritten does not. */
export async function digestHead(file: FileHandle, indexedTo: number): Promise<string> {
  const bytes = await readBytes(file, 0, Math.min(headBytes, indexedTo))
  return createHash('sha256').update(bytes).digest('hex')
}

/** Fewer bytes when the file is shorter. */
export async function readBytes(file: FileHandle, from: number, to: number): Promise<Buffer> {
  const bytes = Buffer.alloc(Math.max(0, to - from))
  let length = 0
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length, from + length)
    if (bytesRead === 0) break
    length += bytesRead
  }
  return bytes.subarray(0, length)
}
