import { readdir, readFile, stat } from 'node:fs/promises'
import type { TerminalBusyProbe } from '#common/terminal/calls.ts'
import type { TerminalKind } from '#common/terminal/records.ts'
import { readProcessTable, type ProcessRow } from '#backend/foundation/processes/process-table.ts'
import type { ForegroundReader } from './foreground-job.ts'

export interface TerminalJob {
  command: string
  reason: 'foreground-job' | 'suspended-job' | 'background-job'
}

/** Finds the job that would end with its terminal; undefined when the shell has none, or when that can't be told. */
export type TerminalJobLookup = (shellPid: number) => Promise<TerminalJob | undefined>

export function createJobLookup(
  read: ForegroundReader | undefined,
  listProcesses: () => Promise<ProcessRow[]> = readProcessTable,
): TerminalJobLookup {
  /** The list of processes that is being read. It answers everybody who asks at the same time. */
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

/**
 * Finds a job that the person has suspended, or sent to the background. A process that leads a session of its own
 * doesn't count, because it doesn't end with the terminal.
 */
async function findJobAside(processes: readonly ProcessRow[], shellPid: number): Promise<TerminalJob | undefined> {
  const shell = processes.find(({ pid }) => pid === shellPid)
  const jobs = processes.filter(
    ({ ppid, pgid, stat }) => ppid === shellPid && pgid !== shell?.pgid && !/^Z|s/.test(stat),
  )
  const suspended = jobs.find(({ stat }) => stat.startsWith('T'))
  if (suspended) return { command: suspended.args, reason: 'suspended-job' }
  const ofShell = await channelsOf(shellPid)
  for (const { pid, args } of jobs) {
    // Without `/proc`, a helper is only told by the name that it has from the shell it was forked from.
    const isJob = ofShell ? await isOfPerson(pid, ofShell) : args !== shell?.args
    if (isJob) return { command: args, reason: 'background-job' }
  }
  return undefined
}

/**
 * Whether a background process was started by the person. Shells also keep helpers of their own, such as one that reads
 * git's state for the prompt: the shell holds the other end of their input or output. A job with `nohup` doesn't count
 * either, because it ignores signal 1, with which its terminal ends it.
 */
async function isOfPerson(pid: number, ofShell: ReadonlySet<string>): Promise<boolean> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => undefined)
  if (status === undefined || /^SigIgn:\s*[\da-f]*[13579bdf]$/m.test(status)) return false
  const own = await Promise.all([0, 1].map((fd) => channelAt(`/proc/${pid}/fd/${fd}`)))
  return !own.some((channel) => channel !== undefined && ofShell.has(channel))
}

/** The pipes and sockets that a process has open; undefined where that can't be told. */
async function channelsOf(pid: number): Promise<ReadonlySet<string> | undefined> {
  const folder = `/proc/${pid}/fd`
  const names = await readdir(folder).catch(() => undefined)
  if (!names) return undefined
  const channels = await Promise.all(names.map((name) => channelAt(`${folder}/${name}`)))
  return new Set(channels.filter((channel) => channel !== undefined))
}

const channelAt = (path: string): Promise<string | undefined> =>
  stat(path).then(
    (file) => (file.isFIFO() || file.isSocket() ? `${file.dev}:${file.ino}` : undefined),
    () => undefined,
  )

interface ProbedTerminal {
  agentSessionId?: string
  kind: TerminalKind
  commandLine?: string
  exited: boolean
  getPid(): number | null
  isAltScreen(): boolean
}

/**
 * Whether something would end with the terminal. Agents aren't asked here: they are asked about their work elsewhere.
 */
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
