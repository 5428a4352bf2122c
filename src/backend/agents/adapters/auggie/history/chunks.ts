import type { FileHandle } from 'node:fs/promises'
import { readChunks } from '#backend/foundation/files/read-chunks.ts'

/** Passes the file as text, and fails on bytes that are no UTF-8. False when the file ends before `size`. */
export async function readTextChunks(
  file: FileHandle,
  size: number,
  chunkBytes: number,
  onText: (text: string) => void,
): Promise<boolean> {
  const decoder = new TextDecoder('utf-8', { fatal: true })
  const isWhole = await readChunks(file, 0, size, { chunkBytes }, (bytes) =>
    onText(decoder.decode(bytes, { stream: true })),
  )
  if (isWhole) onText(decoder.decode())
  return isWhole
}

/** A text that differs after every change of the file. */
export async function versionOfFile(file: FileHandle): Promise<string> {
  const { dev, ino, size, mtimeNs, ctimeNs } = await file.stat({ bigint: true })
  return [dev, ino, size, mtimeNs, ctimeNs].join(':')
}
