/*
 * Puts the speech detector's files where they can be loaded, and answers their address. With a
 * host bridge, the host is asked to provide them; otherwise they are downloaded into the browser's
 * cache, provided that a service worker is active. That worker must also control the page to
 * answer its requests, so an uncontrolled page asks to be claimed after the downloads.
 */
import { voiceRuntimeCache, workerMessages } from '#common/remote-access/service-worker.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { detectorFiles, detectorPath, type DetectorFile } from '#ui/voice/models/runtime-files.ts'
import type { DownloadProgress } from '#ui/voice/models/download-files.ts'

const contentTypes: Record<string, string> = {
  js: 'text/javascript',
  mjs: 'text/javascript',
  wasm: 'application/wasm',
}

/**
 * Goes by what follows the last dot: `a.b.wasm` counts as `wasm`, and an unlisted ending as plain
 * bytes.
 */
const contentTypeOf = (file: string) => contentTypes[file.split('.').at(-1)!] ?? 'application/octet-stream'

/** Downloads a file of the speech runtime once, and keeps it in the browser's cache. Failed responses aren't cached. */
export async function downloadRuntimeAsset(
  cache: Cache,
  file: string,
  onProgress?: (progress: DownloadProgress) => void,
): Promise<void> {
  const path = detectorPath + file
  const key = voiceRuntimeCache.keyOrigin + path
  // A file that is already cached returns here, without a request and without any progress report.
  if (await cache.match(key)) return
  const response = await fetch(path, { cache: 'no-store' })
  if (!response.ok) throw new Error((await readErrorMessage(response)) ?? `HTTP ${response.status}`)
  const headers = new Headers(response.headers)
  headers.set('content-type', contentTypeOf(file))
  const total = Number(headers.get('content-length') ?? 0)
  // Without a listener there is no need to count chunks, so the body is read in one go.
  if (!response.body || !onProgress) {
    await cache.put(key, new Response(await response.blob(), { headers }))
    return
  }
  const chunks: Uint8Array<ArrayBuffer>[] = []
  let loaded = 0
  for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array<ArrayBuffer>>) {
    chunks.push(chunk)
    loaded += chunk.byteLength
    // Without a content length there is no percentage to report. The cap matters for compressed
    // responses, whose length counts fewer bytes than arrive unpacked: 1200 of 1000 is reported as
    // 100.
    if (total > 0) onProgress({ file, loaded, total, percent: Math.min(100, (loaded / total) * 100) })
  }
  if (total > 0) headers.set('content-length', String(total))
  // The entry is written only after the whole body has been read, so a broken download leaves
  // nothing that the check at the top would take for the file.
  await cache.put(key, new Response(new Blob(chunks), { headers }))
}

/**
 * A body that isn't JSON, is `null` or has no text as its `message` gives undefined, and the
 * caller then reports the HTTP status.
 */
async function readErrorMessage(response: Response): Promise<string | undefined> {
  const { message } = ((await response.json().catch(() => null)) ?? {}) as { message?: unknown }
  return typeof message === 'string' ? message : undefined
}

/** Downloads a file of the speech detector. */
export async function downloadVadAsset(
  cache: Cache,
  file: DetectorFile,
  onProgress?: (progress: DownloadProgress) => void,
): Promise<void> {
  try {
    await downloadRuntimeAsset(cache, file, onProgress)
  } catch (err) {
    throw new Error(`Failed to download VAD runtime asset ${file}: ${(err as Error).message}`, { cause: err })
  }
}

/** Waits for the service worker to control this page; answers false after the timeout. */
export function waitForServiceWorkerControl(timeoutMs = 1000): Promise<boolean> {
  const { serviceWorker } = navigator
  if (serviceWorker.controller) return Promise.resolve(true)
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const taken = () => resolve(true)
  serviceWorker.addEventListener('controllerchange', taken, { once: true })
  const timer = setTimeout(() => resolve(false), timeoutMs)
  // Whichever comes first, the event or the timeout, both the timer and the listener are removed.
  return promise.finally(() => {
    clearTimeout(timer)
    serviceWorker.removeEventListener('controllerchange', taken)
  })
}

/**
 * Sees to it that the speech detector can start, and answers where its files are. A service worker keeps them for pages that
 * come over a network; without one, the browser's own cache has to do.
 */
export async function prepareSpeechDetector(onPercent?: (percent: number) => void): Promise<string> {
  const address = new URL(detectorPath, location.origin).href
  const host = getHostBridge()
  if (host) {
    await host.voiceRuntime?.ensureVad?.()
    return address
  }
  const registration = await navigator.serviceWorker?.getRegistration().catch(() => undefined)
  // Without an active worker nothing is downloaded here, and the address is answered as it is.
  if (!registration?.active) return address
  const cache = await caches.open(voiceRuntimeCache.name)
  // Holds the latest percentage of each file. The sum is divided by the number of all files, so
  // one that hasn't reported yet counts as 0: of four files, two at 50 make 25.
  const percents = new Map<string, number>()
  await Promise.all(
    detectorFiles.map((file) =>
      downloadVadAsset(cache, file, ({ percent }) => {
        percents.set(file, percent)
        onPercent?.([...percents.values()].reduce((sum, each) => sum + each, 0) / detectorFiles.length)
      }),
    ),
  )
  // An active worker doesn't control a page that was loaded without it until it claims that page.
  // The outcome of the wait isn't used: after a timeout the address is answered all the same.
  if (!navigator.serviceWorker.controller) {
    registration.active.postMessage({ type: workerMessages.claim })
    await waitForServiceWorkerControl()
  }
  return address
}
