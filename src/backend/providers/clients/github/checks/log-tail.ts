import type { CheckLogTail } from '#common/providers/pull-request-activity.ts'

export interface TailBytes {
  bytes: Buffer
  /** Whether bytes before these were left out, so that the first line may lack its beginning. */
  skipped: boolean
}

/** Reads the end of a stream in bounded memory. Undefined when the stream is longer than `mostBytes`. */
export async function readBoundedTail(
  stream: AsyncIterable<Uint8Array> | null,
  keepBytes: number,
  mostBytes: number,
): Promise<TailBytes | undefined> {
  const kept: Uint8Array[] = []
  let keptLength = 0
  let total = 0
  // Leaving the loop early cancels the stream.
  for await (const piece of stream ?? []) {
    total += piece.length
    if (total > mostBytes) return undefined
    kept.push(piece)
    keptLength += piece.length
    while (kept[0] && kept.length > 1 && keptLength - kept[0].length >= keepBytes)
      keptLength -= kept.shift()?.length ?? 0
  }
  const bytes = Buffer.concat(kept).subarray(Math.max(0, keptLength - keepBytes))
  return { bytes, skipped: bytes.length < total }
}

export function toLogTail(
  text: string,
  firstLineIsPartial: boolean,
  tailLines: number,
  source: CheckLogTail['source'],
): CheckLogTail {
  const lines = text.replaceAll('\r\n', '\n').split('\n')
  if (firstLineIsPartial) lines.shift()
  if (lines.at(-1) === '') lines.pop()
  const kept = lines.slice(Math.max(0, lines.length - tailLines))
  return {
    text: kept.join('\n'),
    lineCount: kept.length,
    truncated: firstLineIsPartial || kept.length < lines.length,
    source,
  }
}
