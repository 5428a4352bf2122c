import type { FileHandle } from 'node:fs/promises'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'

export const standardChunkBytes = 262_144

export interface ChunkOptions {
  chunkBytes?: number
  shouldStop?: () => boolean
}

/**
 * Reads a range chunk by chunk into one buffer, letting the event loop run in between. Answers whether it came to the
 * end of the range: false when `shouldStop` answered true or the file is shorter.
 */
export async function readChunks(
  file: FileHandle,
  start: number,
  end: number,
  { chunkBytes = standardChunkBytes, shouldStop = () => false }: ChunkOptions,
  onChunk: (bytes: Buffer, offset: number) => void,
): Promise<boolean> {
  const buffer = Buffer.allocUnsafe(Math.max(0, Math.min(Math.max(1, Math.floor(chunkBytes)), end - start)))
  let position = start
  while (position < end) {
    const wanted = Math.min(buffer.length, end - position)
    const { bytesRead } = await file.read(buffer, 0, wanted, position)
    if (shouldStop() || bytesRead === 0) return false
    onChunk(buffer.subarray(0, bytesRead), position)
    position += bytesRead
    await yieldToEventLoop()
    if (shouldStop() || bytesRead < wanted) return false
  }
  return true
}
