/** What a server's health route told. */
export interface HealthAnswer {
  latencyMs: number
  /** Changes when the server restarts. */
  started?: number
}

/** The health route did not answer in time. */
export class HttpReadyTimeoutError extends Error {
  override readonly name = 'HttpReadyTimeoutError'
  /** What the SSH client said that leads there. */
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

/** Asks `BASE/api/health` until it answers. */
export type WaitForRemoteHealth = (base: string, options: HealthWaitOptions) => Promise<HealthAnswer>
