import { createSHA256 } from 'hash-wasm'
import { voiceRuntimeCache } from '#common/remote-access/service-worker.ts'
import type { PinnedFile } from '#contract/voice-models/pinned-file.ts'

type Bytes = Uint8Array<ArrayBuffer>

/** The cache of checked model files. */
export const modelCacheName = 'orvane-voice-models'

/** Files are cached by their content's hash, so models and revisions share equal files. */
export const pinnedFileCacheKey = ({ sha256 }: Pick<PinnedFile, 'sha256'>): string =>
  `${voiceRuntimeCache.keyOrigin}/voice-models/sha256/${sha256}`

/** Passes the data on, and fails as soon as its length or hash can't match the pinned file. */
export function createVerifyingStream(
  file: PinnedFile,
  onBytes: (count: number) => void,
  onError: (error: Error) => void,
): TransformStream<Bytes, Bytes> {
  let count = 0
  let hasher: Awaited<ReturnType<typeof createSHA256>>
  const fail = (reason: string): never => {
    const error = new Error(`${file.path}: ${reason}`)
    onError(error)
    throw error
  }
  return new TransformStream({
    async start() {
      hasher = await createSHA256()
    },
    transform(chunk, controller) {
      count += chunk.byteLength
      if (count > file.bytes) fail('larger than the pinned manifest')
      hasher.update(chunk)
      onBytes(chunk.byteLength)
      controller.enqueue(chunk)
    },
    flush() {
      if (count !== file.bytes) fail(`expected ${file.bytes} bytes, got ${count}`)
      if (hasher.digest() !== file.sha256) fail('checksum mismatch')
    },
  })
}

/** Stores a response in the cache, and keeps it only if the whole body matches the pinned file. */
export async function storeVerifiedFile(
  cache: Cache,
  file: PinnedFile,
  body: ReadableStream<Bytes>,
  onBytes: (count: number) => void,
): Promise<void> {
  let reason: Error | undefined
  const checked = body.pipeThrough(createVerifyingStream(file, onBytes, (error) => (reason = error)))
  const response = new Response(checked, { headers: { 'content-length': String(file.bytes) } })
  try {
    await cache.put(pinnedFileCacheKey(file), response)
  } catch (err) {
    // The cache's error only says that the body broke off; `reason` says why.
    throw reason ?? err
  }
}

export async function fetchVerifiedFile(
  cache: Cache,
  url: string,
  file: PinnedFile,
  signal: AbortSignal,
  onBytes: (count: number) => void,
): Promise<void> {
  const response = await fetch(url, { signal, cache: 'no-store' })
  if (!response.ok || !response.body) throw new Error(`${file.path}: HTTP ${response.status}`)
  await storeVerifiedFile(cache, file, response.body, onBytes)
}
