import { readFileSync } from 'node:fs'
import type { HostedProcess } from '#common/orbiter/frames.ts'
import { linuxStartIdentity, probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { parseProcStat } from '#backend/foundation/processes/process-table.ts'

/**
 * Identifies a process that was started just now. Call it before anything else can run: on Linux a program that ended
 * at once still has its entry then, and the back end learns which process it was.
 */
export function identityOfChild(pid: number): Promise<HostedProcess | undefined> {
  const identity = process.platform === 'linux' ? readLinuxIdentity(pid) : null
  if (identity) return Promise.resolve(identity)
  // On Windows, our own program answers sooner than PowerShell.
  return probeProcessIdentity(pid, { identityCommand: process.execPath }).then((probe) =>
    probe.status === 'found' ? probe.identity : undefined,
  )
}

function readLinuxIdentity(pid: number): HostedProcess | null {
  try {
    const ticks = parseProcStat(readFileSync(`/proc/${pid}/stat`, 'utf8'))?.startTicks ?? null
    const startIdentity = linuxStartIdentity(readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim(), ticks)
    return startIdentity ? { pid, startIdentity } : null
  } catch {
    return null
  }
}
