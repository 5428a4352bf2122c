import { readFile, readlink, stat } from 'node:fs/promises'
import type { TerminalBusyProbe } from '#common/terminal/calls.ts'
import type { TerminalKind } from '#common/terminal/records.ts'
import { readProcessTable, type ProcessRow } from '#backend/foundation/processes/process-table.ts'
import type { ForegroundReader } from './foreground-job.ts'

export interface TerminalJob {
  command: string
  reason: 'foreground-job' | 'suspended-job' | 'background-job'
}

/** The job that would end with its terminal; nothing when the shell has none, or nobody can tell. */
export type TerminalJobLookup = (shellPid: number) => Promise<TerminalJob | undefined>

export function createJobLookup(
  read: ForegroundReader | undefined,
  listProcesses: () => Promise<ProcessRow[]> = readProcessTable,
): TerminalJobLookup {
  /** One reading answers everybody who asks at the same time. */
  let table: Promise<ProcessRow[]> | undefined

  return async (shellPid) => {
    const reading = await read?.(shellPid)
    if (typeof reading === 'object') {
      return { reason: 'foreground-job', command: 'argv' in reading ? reading.argv.join(' ') : reading.commandLine }
    }
    if (reading !== 'shell') return undefined
    table ??= listProcesses().finally(() => (table = undefined))
    return findJobAside(await table.catch(() => []), shellPid)
  }
}

/** What the person has suspended, or sent to the background. */
async function findJobAside(processes: readonly ProcessRow[], shellPid: number): Promise<TerminalJob | undefined> {
  const shell = processes.find(({ pid }) => pid === shellPid)
  const jobs = processes.filter(({ ppid, pgid, stat }) => ppid === shellPid && pgid !== shell?.pgid && stat[0] !== 'Z')
  const suspended = jobs.find(({ stat }) => stat[0] === 'T')
  if (suspended) return { command: suspended.args, reason: 'suspended-job' }
  for (const { pid, args } of jobs) {
    if ((await printsForPerson(pid)) && !(await outlivesTerminal(pid)))
      return { command: args, reason: 'background-job' }
  }
  return undefined
}

/**
 * To the terminal or into a log. Shells also keep helpers of their own in the background, such as one that reads git's state for
 * the prompt: they talk through pipes.
 */
async function printsForPerson(pid: number): Promise<boolean> {
  const output = `/proc/${pid}/fd/1`
  try {
    return (await readlink(output)).startsWith('/dev/pts/') || (await stat(output)).isFile()
  } catch {
    return false
  }
}

/** `nohup` has a job ignore the signal that its terminal ends with, which is number 1. */
const outlivesTerminal = (pid: number): Promise<boolean> =>
  readFile(`/proc/${pid}/status`, 'utf8').then(
    (status) => /^SigIgn:\s*[\da-f]*[13579bdf]$/m.test(status),
    () => false,
  )

interface ProbedTerminal {
  agentSessionId?: string
  kind: TerminalKind
  commandLine?: string
  exited: boolean
  getPid(): number | null
  isAltScreen(): boolean
}

/** Agents are asked about their own work elsewhere. */
export async function probeBusy(terminal: ProbedTerminal, findJob: TerminalJobLookup): Promise<TerminalBusyProbe> {
  const idle: TerminalBusyProbe = { busy: false, reason: null, command: null }
  if (terminal.agentSessionId !== undefined || terminal.exited) return idle
  const pid = terminal.getPid()
  const job = pid === null ? undefined : await findJob(pid)
  if (job) return { busy: true, ...job }
  // A shell that has only one command to run often becomes that command, and seems to be in front itself.
  if (terminal.kind === 'command') {
    return { busy: true, reason: 'foreground-job', command: terminal.commandLine ?? null }
  }
  return terminal.isAltScreen() ? { ...idle, busy: true, reason: 'alt-screen' } : idle
}
