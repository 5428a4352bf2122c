import { BlockList, isIP } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { timeoutOfSignal, type Fetch } from './timeout-controller.ts'

const privateNetworks = new BlockList()
privateNetworks.addSubnet('10.0.0.0', 8)
privateNetworks.addSubnet('172.16.0.0', 12)
privateNetworks.addSubnet('192.168.0.0', 16)
privateNetworks.addSubnet('169.254.0.0', 16)
privateNetworks.addSubnet('fc00::', 7, 'ipv6')
privateNetworks.addSubnet('fe80::', 10, 'ipv6')

/** Whether a host is an address of a private or link-local network. Names are not looked up. */
export function isPrivateNetworkAddress(host: string): boolean {
  const address = host.replace(/%.*$/s, '')
  const family = isIP(address)
  return family !== 0 && privateNetworks.check(address, family === 6 ? 'ipv6' : 'ipv4')
}

const retryWindowMs = 15_000
const firstWaitMs = 250
const longestWaitMs = 2000

/**
 * macOS refuses connections into the local network until the user has allowed them, and for a moment after that. There,
 * this fetch keeps trying for a while; on other systems it is the given one.
 */
export function privateNetworkFetch(fetch: Fetch, platform: NodeJS.Platform = process.platform): Fetch {
  if (platform !== 'darwin') return fetch
  return async (input, init) => {
    const host = new URL(input instanceof Request ? input.url : input).hostname.replace(/^\[|\]$/g, '')
    if (!isPrivateNetworkAddress(host)) return fetch(input, init)
    const signal = init?.signal ?? (input instanceof Request ? input.signal : undefined)
    signal?.throwIfAborted()
    const send = replayable(fetch, input, init)
    try {
      return await send()
    } catch (err) {
      signal?.throwIfAborted()
      if (!neverLeft(err, host) || isStream(init?.body)) throw err
      return await retry(send, { host, signal, failure: err })
    }
  }
}

interface RetryOptions {
  host: string
  signal: AbortSignal | null | undefined
  failure: unknown
}

async function retry(send: () => Promise<Response>, { host, signal, failure }: RetryOptions): Promise<Response> {
  const windowEnd = performance.now() + retryWindowMs
  const timeout = timeoutOfSignal(signal)
  let isPaused = true
  const resume = () => {
    if (isPaused) timeout?.resume()
    isPaused = false
  }
  timeout?.pause()
  // An attempt that is under way when the window ends goes on, but on the caller's time.
  const windowTimer = setTimeout(resume, retryWindowMs)
  try {
    for (let waitMs = firstWaitMs; ; waitMs = Math.min(2 * waitMs, longestWaitMs)) {
      const leftMs = windowEnd - performance.now()
      if (leftMs <= 0) throw failure
      await sleep(Math.min(waitMs, leftMs), undefined, { signal: signal ?? undefined }).catch(() => {})
      signal?.throwIfAborted()
      try {
        return await send()
      } catch (err) {
        signal?.throwIfAborted()
        if (!neverLeft(err, host)) throw err
        failure = err
      }
    }
  } finally {
    clearTimeout(windowTimer)
    resume()
  }
}

/**
 * Prepares a request so that it can be sent several times, as it is now, whatever the caller does to its parts
 * meanwhile.
 */
function replayable(fetch: Fetch, input: Parameters<Fetch>[0], init: RequestInit | undefined): () => Promise<Response> {
  const request = input instanceof Request ? input.clone() : String(input)
  const copy = init && { ...init, headers: init.headers && new Headers(init.headers), body: copyForm(init.body) }
  return () => fetch(request instanceof Request ? request.clone() : request, copy)
}

function copyForm(body: RequestInit['body']): RequestInit['body'] {
  if (body instanceof URLSearchParams) return new URLSearchParams(body)
  if (!(body instanceof FormData)) return body
  const copy = new FormData()
  for (const [name, value] of body) copy.append(name, value)
  return copy
}

/** Whether a request's body is a stream, which can be sent only once. */
function isStream(body: unknown): boolean {
  return typeof body === 'object' && body !== null && Symbol.asyncIterator in body
}

const unreachableCodes = new Set(['EHOSTUNREACH', 'ENETUNREACH', 'EHOSTDOWN', 'ENETDOWN'])

/**
 * Whether the request failed because there was no way to its host. Any later failure, also one of a host that it was
 * redirected to, may come after the server has done its work, and a second request would do it twice.
 */
function neverLeft(error: unknown, host: string): boolean {
  if (!(error instanceof Error)) return false
  const { code, syscall, address } = error as NodeJS.ErrnoException & { address?: string }
  if (code === undefined) return neverLeft(error.cause, host)
  return unreachableCodes.has(code) && syscall === 'connect' && address === host
}
