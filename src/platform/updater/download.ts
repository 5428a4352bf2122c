import { createWriteStream, rmSync, statSync } from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { isTransientNetworkError } from '#backend/foundation/crash-privacy/expected-errors.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'

const maxRedirects = 5
/** A connection over which nothing comes for so long is dead. */
const stalledMs = 60_000

export interface DownloadRequest {
  fetch: Fetch
  headers?: Record<string, string>
  /** Ends the download. Without a signal, the answer has to be there in a minute, and whole. */
  signal?: AbortSignal
}

/** Programs come over HTTPS or from this machine: anybody could change them on another road. */
export async function requestSafely(
  address: string,
  { fetch, headers, signal = limitWait(address) }: DownloadRequest,
): Promise<Response> {
  let url = new URL(address)
  for (let redirects = 0; redirects <= maxRedirects; redirects++) {
    if (!isSafeRoad(url)) throw new Error(`${url.origin} is not asked for programs, because it speaks no HTTPS.`)
    const response = await fetch(url, { headers, signal, redirect: 'manual' }).catch((err: unknown) => {
      throw isTransientNetworkError(err) ? new Error(`${url.host} cannot be reached.`, { cause: err }) : err
    })
    const location = response.status >= 300 && response.status < 400 && response.headers.get('location')
    if (!location) return response
    await response.body?.cancel()
    url = new URL(location, url)
  }
  throw new Error(`${address} leads from one address to the next without end.`)
}

function limitWait(address: string): AbortSignal {
  const limit = new AbortController()
  setTimeout(() => limit.abort(new Error(`${new URL(address).host} does not answer.`)), stalledMs).unref()
  return limit.signal
}

/** Whether nobody can change on the way what comes from an address. */
export const isSafeRoad = ({ protocol, hostname }: URL) =>
  protocol === 'https:' || (protocol === 'http:' && /^(localhost|127(\.\d+){3}|\[::1\])$/.test(hostname))

export class BrokenDownloadError extends Error {
  constructor(address: string, cause: unknown) {
    super(`The connection to ${new URL(address).host} broke off.`, { cause })
  }
}

export interface DownloadOptions extends DownloadRequest {
  /** Hears the bytes so far, and how many there will be where the server says so. */
  onProgress?: (transferred: number, total: number) => void
  /** Goes on behind what the file holds already. Only for bytes that are compared with a digest afterwards. */
  resumes?: boolean
}

/** Writes what an address answers into a new file. */
export async function downloadFile(
  address: string,
  path: string,
  { onProgress, signal, resumes = false, headers, ...request }: DownloadOptions,
): Promise<void> {
  const held = resumes ? (statSync(path, { throwIfNoEntry: false })?.size ?? 0) : 0
  const stall = new AbortController()
  const timer = setTimeout(() => stall.abort(new Error(`${new URL(address).host} stopped sending.`)), stalledMs)
  const signals = AbortSignal.any([stall.signal, ...(signal ? [signal] : [])])
  try {
    const response = await requestSafely(address, {
      ...request,
      headers: { ...headers, ...(held > 0 && { Range: `bytes=${held}-` }) },
      signal: signals,
    })
    // What is held is no beginning of what lies there.
    if (response.status === 416) rmSync(path, { force: true })
    if (!response.ok || !response.body) throw new Error(`GET ${address} → ${response.status}`)
    // Not every server can begin in the middle.
    const isRest =
      response.status === 206 && response.headers.get('content-range')?.startsWith(`bytes ${held}-`) === true
    const length = Number(response.headers.get('content-length')) || 0
    let transferred = isRest ? held : 0
    const total = length && transferred + length
    const count = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        timer.refresh()
        transferred += chunk.length
        onProgress?.(transferred, total)
        yield chunk
      }
    }
    const flags = isRest ? 'a' : resumes ? 'w' : 'wx'
    await pipeline(response.body, count, createWriteStream(path, { flags }), { signal: signals })
  } catch (err) {
    if (signals.aborted) throw signals.reason
    // All that fetch says of it is "terminated".
    if (err instanceof TypeError) throw new BrokenDownloadError(address, err)
    throw err
  } finally {
    clearTimeout(timer)
  }
}
