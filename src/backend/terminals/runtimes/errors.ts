import { isOutOfSpace } from '#backend/storage/storage-failures.ts'

/** A published runtime differs from its name or manifest, so nothing is started from it. */
export class RuntimeVerificationError extends Error {
  override name = 'RuntimeVerificationError'
}

/** The application's files for a runtime differ from their manifest. */
export class RuntimeSourceMismatchError extends Error {
  override name = 'RuntimeSourceMismatchError'
}

export class RuntimeLockTimeoutError extends Error {
  override name = 'RuntimeLockTimeoutError'
  readonly lockName: string
  readonly timeoutMs: number

  constructor(lockName: string, timeoutMs: number) {
    super(`The runtime lock ${lockName} was not free within ${timeoutMs} ms`)
    this.lockName = lockName
    this.timeoutMs = timeoutMs
  }
}

const maxCauses = 16

/** A failure and all that it wraps, the outermost first. */
export function failureChain(error: unknown): unknown[] {
  const chain: unknown[] = []
  for (let next = error; next != null && chain.length < maxCauses; next = (next as Error).cause) chain.push(next)
  return chain
}

export const isDiskFull = (error: unknown) => failureChain(error).some(isOutOfSpace)
