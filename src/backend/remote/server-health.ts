import { serverPaths } from '#common/server/http.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { abortError, sleep } from '#backend/foundation/processes/sleep.ts'

/** The answer of a server's health route. */
export interface HealthAnswer {
  latencyMs: number
  /** When the server started; changes with every restart. */
  started?: number
}

/** The health route did not answer in time. */
export class HttpReadyTimeoutError extends Error {
  override readonly name = 'HttpReadyTimeoutError'
  /** What the SSH client of the tunnel printed. */
  sshStderr?: string

  constructor(base: string, timeoutMs: number) {
    super(`remote server at ${base} not reachable within ${timeoutMs}ms`)
  }
}

export interface HealthWaitOptions {
  timeoutMs?: number
  intervalMs?: number
  perAttemptTimeoutMs?: number
  signal?: AbortSignal
}

/** Asks `BASE/api/health` again and again until it answers. */
export type WaitForRemoteHealth = (base: string, options: HealthWaitOptions) => Promise<HealthAnswer>

const standard = { timeoutMs: 15_000, intervalMs: 250, perAttemptTimeoutMs: 2_000 }

export const waitForRemoteHealth: WaitForRemoteHealth = async (
  base,
  { timeoutMs = standard.timeoutMs, intervalMs = standard.intervalMs, perAttemptTimeoutMs, signal },
) => {
  const attemptMs = perAttemptTimeoutMs ?? standard.perAttemptTimeoutMs
  const deadline = performance.now() + timeoutMs
  const leftMs = () => deadline - performance.now()
  while (leftMs() > 0) {
    if (signal?.aborted) break
    const answer = await probeRemoteHealthOnce(base + serverPaths.health, Math.min(attemptMs, leftMs()), signal)
    if (signal?.aborted) break
    if (answer) return answer
    await sleep(Math.min(intervalMs, leftMs()), signal && { signal })
  }
  if (signal?.aborted) throw abortError(signal)
  throw new HttpReadyTimeoutError(base, timeoutMs)
}

/** Asks the health route once. Nothing when the server doesn't answer within the limit. */
export async function probeRemoteHealthOnce(
  address: string,
  limitMs: number,
  signal?: AbortSignal,
): Promise<HealthAnswer | undefined> {
  const attempt = new AbortController()
  const timer = setTimeout(() => attempt.abort(new Error('health probe timed out')), limitMs)
  const sentAt = performance.now()
  try {
    const response = await fetch(address, { signal: AbortSignal.any([attempt.signal, ...(signal ? [signal] : [])]) })
    if (!response.ok) {
      await response.body?.cancel()
      return undefined
    }
    const body: unknown = await response.json().catch(() => undefined)
    if (attempt.signal.aborted || signal?.aborted) return undefined
    const started = Date.parse(textOf(recordOf(body)?.started) ?? '')
    return { latencyMs: performance.now() - sentAt, ...(Number.isFinite(started) && { started }) }
  } catch {
    return undefined
  } finally {
    clearTimeout(timer)
  }
}
