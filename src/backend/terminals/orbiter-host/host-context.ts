import { setTimeout as sleep } from 'node:timers/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProbeOptions } from '#backend/foundation/processes/identity.ts'
import type { OrbiterLedgerStore } from '#backend/storage/ledger/orbiter-ledger.ts'
import type { SocketFolderSettings } from '../runtimes/socket-folders.ts'
import type { HostScopeService } from './host-scope.ts'

export interface OrbiterTiming {
  claimAttempts: number
  /** How often to look again for anything that is waited for, with a pause after each time. */
  pollAttempts: number
  pollIntervalMs: number
  /** The limit for one whole operation. */
  operationMs: number
  connectTimeoutMs: number
}

export const orbiterTiming: OrbiterTiming = {
  claimAttempts: 5,
  pollAttempts: 400,
  pollIntervalMs: 40,
  operationMs: 15_000,
  connectTimeoutMs: 5000,
}

/** What the functions of this folder need: the database, timing, logger and probes. */
export interface HostContext {
  db: OrbiterLedgerStore
  /** Names this data folder, in which only one back end works at a time. */
  dataDirectoryInstallId?: string
  logger: ScopedLogger
  timing: OrbiterTiming
  sockets: SocketFolderSettings
  /** Present only in a sandbox. */
  hostScope?: HostScopeService
  probe?: ProbeOptions
}

/** Tries again until there is a result. Undefined when the attempts or the time are used up. */
export async function poll<T>(
  { pollAttempts, pollIntervalMs, operationMs }: OrbiterTiming,
  attempt: () => Promise<T | undefined>,
  { attempts = pollAttempts, budgetMs = operationMs }: { attempts?: number; budgetMs?: number } = {},
): Promise<T | undefined> {
  const deadline = performance.now() + budgetMs
  for (let left = attempts; left > 0; left -= 1) {
    const result = await attempt()
    if (result !== undefined) return result
    if (left === 1 || performance.now() + pollIntervalMs > deadline) break
    await sleep(pollIntervalMs)
  }
  return undefined
}
