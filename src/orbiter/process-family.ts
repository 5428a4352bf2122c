import { setTimeout as sleep } from 'node:timers/promises'
import {
  canListProcesses,
  descendantsOf,
  readProcessTable,
  type ProcessRow,
} from '#backend/foundation/processes/process-table.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'

/** How long a program that was asked to end may take. */
const forceAfterMs = 2000
const pollMs = 50
/** Listing all processes takes Windows a while. */
const taskkillMs = 10_000

/** A process that leads its own group. */
export interface GroupLeader {
  readonly pid: number
  readonly hasExited: boolean
}

/** A process, what it started, and what is left in its group of those whose parents have ended. */
export async function listFamily({ pid, hasExited }: GroupLeader): Promise<ProcessRow[]> {
  const rows = (await readProcessTable()).filter(({ stat }) => !stat.startsWith('Z'))
  // The system gives a number to another process only once nothing is left of the group.
  if (hasExited && rows.some((row) => row.pid === pid)) return []
  const members = rows.filter((row) => row.pid === pid || row.pgid === pid)
  const below = members.flatMap((member) => descendantsOf(member.pid, rows))
  return [...new Set([...members, ...below])].toSorted((a, b) => Number(b.pid === pid) - Number(a.pid === pid))
}

/** Tells a shell that its window is closed, and gives it time to end. It tells its jobs, which may ignore that. */
export async function hangUp(shell: GroupLeader): Promise<void> {
  // Windows knows no such signal, and would end the shell alone.
  if (!canListProcesses(process.platform)) return
  if (!shell.hasExited) kill([shell], 'SIGHUP')
  const deadline = performance.now() + forceAfterMs
  while (!shell.hasExited && performance.now() < deadline) await sleep(pollMs)
}

/** Asks a process that leads its own group to end, with all that it started, and forces those that don't. */
export async function endFamily(
  leader: GroupLeader,
  signal: NodeJS.Signals,
  { platform = process.platform, run = runExecFile }: { platform?: NodeJS.Platform; run?: typeof runExecFile } = {},
): Promise<void> {
  const { pid, hasExited } = leader
  if (!canListProcesses(platform)) {
    // The Orbiter exits next, and Windows would end `taskkill` with it before that has done anything.
    if (!hasExited) await run(windowsSystemProgram('taskkill.exe'), ['/pid', String(pid), '/t', '/f'], taskkillMs)
    return
  }
  let left = await listFamily(leader)
  kill(left, signal)
  // By the clock: on a busy machine a look at all processes takes ten times as long as the pause before it.
  const deadline = performance.now() + forceAfterMs
  while (left.length > 0 && performance.now() < deadline) {
    await sleep(pollMs)
    left = await stillRunning(pid, left)
  }
  kill(left, 'SIGKILL')
}

/**
 * The processes of the family that still run. By now parents may be gone and their children belong to nobody, but they
 * are known from before.
 */
async function stillRunning(pid: number, known: ProcessRow[]): Promise<ProcessRow[]> {
  const rows = (await readProcessTable()).filter(({ stat }) => !stat.startsWith('Z'))
  const isKnown = (row: ProcessRow) => known.some((each) => each.pid === row.pid && each.pgid === row.pgid)
  const survivors = rows.filter((row) => row.pgid === pid || isKnown(row))
  return [...new Set([...survivors, ...survivors.flatMap((survivor) => descendantsOf(survivor.pid, rows))])]
}

function kill(family: Pick<ProcessRow, 'pid'>[], signal: NodeJS.Signals): void {
  for (const { pid } of family) {
    try {
      process.kill(pid, signal)
    } catch {
      // It ended by itself.
    }
  }
}
