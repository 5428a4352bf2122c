import { isRecord, textOf } from '#common/json/read.ts'

/** Manages the runs on which agent programs report through their hooks. */
export interface NativeHookRunPort {
  /** Ends the run for good. */
  seal(runId: string): void
  /** Gives the run to the process that was launched for it. */
  handoff(runId: string, incarnationId: string): void
  /** Parks the run until it is known what became of its process. */
  suspend(runId: string): void
}

/** What is known about the process for which a run was prepared. */
export type NativeHookLaunchStatus =
  | { status: 'submitted'; incarnationId: string }
  | { status: 'not-submitted' | 'no-child' | 'stopped' | 'unresolved' | 'spawned' | 'attached' }

export interface NativeHookLaunch {
  observe(status: NativeHookLaunchStatus): void
  /** Ends the run, because nothing of it can be alive. */
  retire(): void
  readonly closed: boolean
  /** To be called right before the process may exist. */
  starting(): void
  mayBeRunning(): boolean
  /** To be called when nobody waits for the launch any more. */
  close(): void
}

export function trackNativeHookLaunch(
  runId: string,
  port: NativeHookRunPort,
  { restoring = false, isCurrent = () => true }: { restoring?: boolean; isCurrent?: () => boolean } = {},
): NativeHookLaunch {
  let state: 'prepared' | 'unresolved' | 'submitted' | 'spawned' | 'attached' | 'retired' = restoring
    ? 'unresolved'
    : 'prepared'
  let closed = false

  function retire() {
    if (state === 'retired') return
    state = 'retired'
    port.seal(runId)
  }

  function assertOpen() {
    if (closed || state === 'retired' || !isCurrent()) {
      throw new Error('Native hook launch was closed before submission')
    }
  }

  return {
    observe(observed) {
      if (state === 'retired' && observed.status !== 'submitted') return
      switch (observed.status) {
        case 'not-submitted':
        case 'no-child':
        case 'stopped':
          retire()
          return
        case 'submitted':
          assertOpen()
          port.handoff(runId, observed.incarnationId)
          break
        case 'unresolved':
          port.suspend(runId)
          break
        case 'spawned':
        case 'attached':
          if (closed) port.suspend(runId)
      }
      state = observed.status
    },
    retire,
    get closed() {
      return closed
    },
    starting() {
      assertOpen()
      if (state === 'prepared') state = 'unresolved'
    },
    mayBeRunning: () => state !== 'prepared' && state !== 'retired',
    close() {
      if (closed) return
      closed = true
      if (state === 'prepared') retire()
      else if (state !== 'retired') port.suspend(runId)
    },
  }
}

/** A run as it is stored with the session whose agent reports on it. */
export interface NativeHookRunRecord {
  runId: string
  epoch: string
  mode: 'suppress'
  adapterId: string
  accountId: string | null
  conversationScope?: string
  originalLaunchProof: string
}

/** Reads a stored run; undefined unless it is complete and valid. */
export function readNativeHookRun(value: unknown): NativeHookRunRecord | undefined {
  if (!isRecord(value) || value.mode !== 'suppress') return undefined
  const { accountId, conversationScope } = value
  const [runId, epoch, adapterId, originalLaunchProof] = [
    value.runId,
    value.epoch,
    value.adapterId,
    value.originalLaunchProof,
  ].map(textOf)
  if (!runId || !epoch || !adapterId || !originalLaunchProof) return undefined
  if (accountId !== null && !textOf(accountId)) return undefined
  if (conversationScope !== undefined && typeof conversationScope !== 'string') return undefined
  return {
    runId,
    epoch,
    mode: 'suppress',
    adapterId,
    accountId: accountId as string | null,
    ...(conversationScope !== undefined && { conversationScope }),
    originalLaunchProof,
  }
}
