import { AsyncLocalStorage } from 'node:async_hooks'
import { finished } from 'node:stream'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import type { Dispatcher } from 'undici'
import { once } from '#common/collections/once.ts'
import { addThisMachine } from '#backend/foundation/utilities/no-proxy.ts'
import { privateNetworkFetch } from '#backend/foundation/utilities/private-network.ts'
import { createTimeoutController, type Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { ProviderTimeoutError } from './errors.ts'

/** The one way from the provider layer to the network. */
export interface HttpClient {
  /**
   * `fetch` that follows the proxy variables. A request, together with the reading of its answer, ends in time or with
   * a time-out error.
   */
  fetch: Fetch
  /** Runs requests without checking certificates when the flag is set. Only the requests of `run` are affected. */
  wrapForForcedInsecureSSL<T>(ignoreSslErrors: boolean, run: () => Promise<T>): Promise<T>
}

export interface HttpClientOptions {
  /** The environment with `HTTPS_PROXY`, `HTTP_PROXY` and `NO_PROXY`. */
  env: NodeJS.ProcessEnv
  timeoutMs?: number
  /** Certificates of the authorities to trust, in place of the system's. */
  ca?: string
}

const requestTimeoutMs = 30_000

/**
 * Makes Node trust the operating system's certificate authorities. Companies certify their own hosts, and register that
 * with the system only. Reading the authorities takes a moment, so the first request does it, and not the start.
 */
const trustSystemAuthorities = once(() =>
  setDefaultCACertificates([...new Set([...getCACertificates('default'), ...getCACertificates('system')])]),
)

export function createHttpClient({
  env,
  timeoutMs = requestTimeoutMs,
  ca,
}: HttpClientOptions): HttpClient & AsyncDisposable {
  const skipsCertificateCheck = new AsyncLocalStorage<boolean>()
  /**
   * Connection pools by their proxies, which the login shell may name only after the first requests, and by whether
   * certificates are checked.
   */
  const agents = new Map<string, Promise<Dispatcher>>()
  const runningLimits = new Set<{ dispose(): void }>()

  const fetchInTime: Fetch = async (input, init) => {
    const proxies = readProxies(env)
    const isUnchecked = skipsCertificateCheck.getStore() ?? false
    const dispatcher = await agents.getOrInsertComputed(JSON.stringify([proxies, isUnchecked]), () => {
      if (!isUnchecked && ca === undefined) trustSystemAuthorities()
      return createAgent(proxies, isUnchecked ? { rejectUnauthorized: false } : { ca })
    })
    const ownSignal = init?.signal ?? (input instanceof Request ? input.signal : undefined)
    const { host } = new URL(input instanceof Request ? input.url : input)
    const explainAbort = () => (ownSignal?.aborted ? ownSignal.reason : new ProviderTimeoutError(host, timeoutMs))
    const send: Fetch = (target, options) =>
      fetch(target, { ...options, signal: withReason(options?.signal, explainAbort), dispatcher } as RequestInit)

    const limit = createTimeoutController(privateNetworkFetch(send), timeoutMs)
    runningLimits.add(limit)
    const endLimit = () => {
      limit.dispose()
      runningLimits.delete(limit)
    }
    try {
      const response = await limit.fetch(input, init)
      if (response.body) finished(response.body as unknown as NodeJS.ReadableStream, endLimit)
      else endLimit()
      return response
    } catch (err) {
      endLimit()
      throw err
    }
  }

  return {
    fetch: fetchInTime,
    wrapForForcedInsecureSSL: (ignoreSslErrors, run) => skipsCertificateCheck.run(ignoreSslErrors, run),
    async [Symbol.asyncDispose]() {
      for (const limit of runningLimits) limit.dispose()
      await Promise.all(agents.values().map(async (agent) => (await agent).destroy()))
    },
  }
}

function readProxies(env: NodeJS.ProcessEnv) {
  const variable = (name: string) => env[name.toLowerCase()] ?? env[name] ?? ''
  const noProxy = addThisMachine(variable('NO_PROXY'))
  return { httpProxy: variable('HTTP_PROXY'), httpsProxy: variable('HTTPS_PROXY'), noProxy }
}

async function createAgent(
  proxies: ReturnType<typeof readProxies>,
  tls: { ca?: string; rejectUnauthorized?: boolean },
): Promise<Dispatcher> {
  const { EnvHttpProxyAgent } = await import('undici')
  return new EnvHttpProxyAgent({
    ...proxies,
    // `connect` is for a direct connection, `requestTls` for one through a proxy's tunnel.
    connect: tls,
    requestTls: tls,
    // The limit of `fetch` is the one that counts.
    headersTimeout: 0,
    bodyTimeout: 0,
  })
}

/** A signal that aborts with another reason. Both the request and the reading of its body fail with that. */
function withReason(signal: AbortSignal | null | undefined, reason: () => unknown): AbortSignal {
  const controller = new AbortController()
  if (signal?.aborted) controller.abort(reason())
  else signal?.addEventListener('abort', () => controller.abort(reason()), { once: true })
  return controller.signal
}
