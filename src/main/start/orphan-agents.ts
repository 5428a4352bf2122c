/*
 * Goes through the recorded agent processes and kills those that no living owner claims, but only
 * when a process is proven to be the one that was recorded. A row first passes `isOwnedByOther`;
 * then `judge` compares boot, life and start identity, and `end` turns the verdict into a kill, a
 * count or a warning. All of it is synchronous, so the caller is held until the last row is done.
 * The handled rows are deleted together at the end, while rows with another owner stay.
 */
import { execFileSync } from 'node:child_process'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { linuxStartIdentity } from '#backend/foundation/processes/identity.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { RunningProcess } from '#backend/storage/tables/running-processes.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { readBootId, readStartTicks } from './process-facts.ts'

export interface OrphanCleanup {
  killed: number
  alreadyDead: number
  /** How many run for another instance, or in an Orbiter that outlives us all. */
  skippedOwnedByOther: number
  pidReused: number
  skippedUnverified: number
  /**
   * Terminals whose agent is certainly gone; those of doubted processes and of failed kills are
   * not among them.
   */
  goneTerminalIds: string[]
}

/** What runs on the machine now. */
export interface RunningProcesses {
  /** The id of the machine's present boot; null where boots have none. */
  bootId(): string | null
  isAlive(pid: number): boolean
  /** Tells the process from every other with its pid; nothing when that cannot be read. */
  startIdentityOf(pid: number): string | null
}

export interface OrphanOptions {
  process?: { pid: number; kill(pid: number, signal: 'SIGKILL'): unknown }
  processes?: RunningProcesses
}

/**
 * A pid alone proves nothing, since the system hands it out again. Only `confirmed` leads to a
 * kill; `other-boot`, `dead` and `reused` all mean that the recorded process is gone.
 */
type Verdict = 'other-boot' | 'dead' | 'reused' | 'doubted' | 'confirmed'

/** Ends the agents that an earlier run left behind without an owner, and forgets them. */
export function killOrphanAgentProcesses(
  db: Pick<AppDatabase, 'getAllRunningProcesses' | 'listOrbiterSessionOwnerPids' | 'deleteRunningProcesses'>,
  { process: self = process, processes = runningProcesses }: OrphanOptions,
  logger: ScopedLogger,
): OrphanCleanup {
  const log = logger.child('cleanup')
  const result: OrphanCleanup = {
    killed: 0,
    alreadyDead: 0,
    skippedOwnedByOther: 0,
    pidReused: 0,
    skippedUnverified: 0,
    goneTerminalIds: [],
  }
  const owners = new Map(db.listOrbiterSessionOwnerPids().map((owner) => [owner.sessionId, owner]))
  // Many rows can name the same `orvanePid`, so each one is looked up once at most.
  const livingMains = new Map<number, boolean>()
  const isOwnedByOther = ({ pid, sessionId, orvanePid }: RunningProcess) => {
    const owner = owners.get(sessionId)
    // Comes before the look at `orvanePid`, because an agent with such an owner is kept even when
    // the run that recorded it has ended.
    if (owner && (pid === owner.orbiterPid || pid === owner.agentPid)) return true
    // Our own pid is alive by nature, so without this line a row of an earlier run that had the
    // same pid would count as owned.
    if (orvanePid === self.pid) return false
    if (!livingMains.has(orvanePid)) livingMains.set(orvanePid, processes.isAlive(orvanePid))
    return livingMains.get(orvanePid) === true
  }

  /** Answers whether the process is gone. */
  const end = (row: RunningProcess): boolean => {
    const { pid, sessionId, adapterId: adapter, startedAt } = row
    switch (judge(row, processes)) {
      case 'other-boot':
      case 'dead':
        result.alreadyDead++
        return true
      case 'reused':
        result.pidReused++
        return true
      case 'doubted':
        result.skippedUnverified++
        log.warn('orphan left running: the wall clock says it may not be ours', { pid, sessionId, adapter, startedAt })
        return false
      case 'confirmed':
        try {
          self.kill(pid, 'SIGKILL')
          result.killed++
          return true
        } catch (err) {
          // `ESRCH` says that the process ended between the check and the kill, which is as good
          // as dead. After any other error it may still run.
          const isGone = (err as NodeJS.ErrnoException).code === 'ESRCH'
          if (isGone) result.alreadyDead++
          else log.error('failed to kill orphan', { pid, sessionId, adapter, err })
          return isGone
        }
    }
  }

  const forgotten: number[] = []
  for (const row of db.getAllRunningProcesses()) {
    if (isOwnedByOther(row)) {
      result.skippedOwnedByOther++
      continue
    }
    if (end(row) && row.terminalId) result.goneTerminalIds.push(row.terminalId)
    // Doubted rows and failed kills are forgotten too, so a later run doesn't meet them again.
    // Just the rows of other owners are kept.
    forgotten.push(row.pid)
  }
  db.deleteRunningProcesses(forgotten)
  return result
}

function judge({ pid, bootId, startTicks, startIdentity }: RunningProcess, processes: RunningProcesses): Verdict {
  const currentBoot = processes.bootId()
  // Has to come before the look at the pid, which after a reboot may belong to anyone. If either
  // id is unknown, the start identity has to decide.
  if (bootId && currentBoot && bootId !== currentBoot) return 'other-boot'
  if (!processes.isAlive(pid)) return 'dead'
  // A row without a stored identity gets one built from its boot id and start ticks, in the same
  // form that Linux processes are read in below.
  const recorded = startIdentity ?? linuxStartIdentity(bootId ?? '', startTicks === null ? null : String(startTicks))
  const current = processes.startIdentityOf(pid)
  if (!recorded || !current) return 'doubted'
  return recorded === current ? 'confirmed' : 'reused'
}

/**
 * The call to `ps` blocks the whole process, so a hanging one must not hold up the start for good.
 */
const psTimeoutMs = 5_000

const runningProcesses: RunningProcesses = {
  bootId: readBootId,
  isAlive: isPidTaken,
  startIdentityOf(pid) {
    if (process.platform === 'linux') return linuxStartIdentity(readBootId() ?? '', readStartTicks(pid))
    if (process.platform !== 'darwin') return null
    try {
      // The start time is compared as text, so locale and time zone are fixed; otherwise a changed
      // setting would make the same process look like another. Runs of spaces are joined, which
      // gives for example `darwin:Thu Jan 1 09:05:00 2026`.
      const started = execFileSync('/bin/ps', ['-p', `${pid}`, '-o', 'lstart='], {
        encoding: 'utf8',
        timeout: psTimeoutMs,
        env: { LC_ALL: 'C', TZ: 'UTC' },
      })
      return `darwin:${started.trim().replace(/\s+/g, ' ')}`
    } catch {
      return null
    }
  },
}
