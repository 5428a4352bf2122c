import { readFileSync } from 'node:fs'
import { parseProcStat } from '#backend/foundation/processes/process-table.ts'

/** What can be told of other processes at once, for steps of the start that wait for nothing. */

/** Differs from boot to boot; nothing where boots have no id. */
export const readBootId = (): string | null => readText('/proc/sys/kernel/random/boot_id')?.trim().toLowerCase() || null

/** When the process began, in ticks since the boot; nothing where that is not told. */
export const readStartTicks = (pid: number): string | null =>
  parseProcStat(readText(`/proc/${pid}/stat`) ?? '')?.startTicks ?? null

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}
