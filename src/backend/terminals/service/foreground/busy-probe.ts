import type { TerminalBusyProbe } from '#common/terminal/calls.ts'
import type { TerminalKind } from '#common/terminal/records.ts'
import type { ForegroundReader } from './foreground-job.ts'

/** The job that would end with its terminal; nothing when the shell waits for a command, or nobody can tell. */
export type ForegroundJobLookup = (shellPid: number) => Promise<{ command: string } | undefined>

export const createForegroundJobLookup =
  (read: ForegroundReader | undefined): ForegroundJobLookup =>
  async (shellPid) => {
    const reading = await read?.(shellPid)
    if (typeof reading !== 'object') return undefined
    return { command: 'argv' in reading ? reading.argv.join(' ') : reading.commandLine }
  }

interface ProbedTerminal {
  agentSessionId?: string
  kind: TerminalKind
  commandLine?: string
  exited: boolean
  getPid(): number | null
  isAltScreen(): boolean
}

/** Agents are asked about their own work elsewhere. */
export async function probeBusy(terminal: ProbedTerminal, findJob: ForegroundJobLookup): Promise<TerminalBusyProbe> {
  const idle: TerminalBusyProbe = { busy: false, reason: null, command: null }
  if (terminal.agentSessionId !== undefined || terminal.exited) return idle
  const pid = terminal.getPid()
  const job = pid === null ? undefined : await findJob(pid)
  // A shell that has only one command to run often becomes that command, and seems to be in front itself.
  if (job || terminal.kind === 'command') {
    return { busy: true, reason: 'foreground-job', command: job?.command ?? terminal.commandLine ?? null }
  }
  return terminal.isAltScreen() ? { ...idle, busy: true, reason: 'alt-screen' } : idle
}
