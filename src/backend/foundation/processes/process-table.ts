import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { runExecFile } from './run-program.ts'

export interface ProcessRow {
  pid: number
  ppid: number
  pgid: number
  /** The state letters of `ps`: "Z" first marks a zombie, and an "s" further on the leader of a session. */
  stat: string
  /** The command line as one text. */
  args: string
}

/** What Linux tells of a process in `/proc/PID/stat`. */
export interface ProcStat {
  command: string
  state: string
  ppid: number
  pgid: number
  /** The process that leads its session. */
  session: number
  /** The process's start in clock ticks since the machine's start; null when the line is cut short. */
  startTicks: string | null
}

/**
 * Parses a line of `/proc/PID/stat`. The command stands in parentheses and may itself hold blanks and parentheses, so
 * the fields are counted from the last parenthesis on.
 */
export function parseProcStat(text: string): ProcStat | null {
  const close = text.lastIndexOf(')')
  if (close < 2) return null
  const fields = text
    .slice(close + 1)
    .trim()
    .split(/\s+/)
  const [state, ppid, pgid, session] = fields
  if (!state) return null
  const startTicks = /^\d+$/.test(fields[19] ?? '') ? fields[19]! : null
  return {
    command: text.slice(text.indexOf('(') + 1, close),
    state,
    ppid: Number(ppid),
    pgid: Number(pgid),
    session: Number(session),
    startTicks,
  }
}

export const canListProcesses = (platform: NodeJS.Platform) => platform === 'linux' || platform === 'darwin'

const psArgs = ['-axww', '-o', 'pid=,ppid=,pgid=,stat=,args=']
const psTimeoutMs = 10_000

/** All processes that we may see. Fails where they cannot be listed. */
export async function readProcessTable(): Promise<ProcessRow[]> {
  if (process.platform === 'linux') {
    const pids = (await readdir('/proc')).filter(isPidName)
    const read = (path: string) => readFile(path, 'utf8').catch(() => '')
    const rows = pids.map(async (pid) =>
      procRow(pid, await read(`/proc/${pid}/stat`), await read(`/proc/${pid}/cmdline`)),
    )
    return (await Promise.all(rows)).filter((row) => row !== null)
  }
  assertListable()
  const { stdout, stderr, exitCode } = await runExecFile('/bin/ps', psArgs, psTimeoutMs)
  if (exitCode !== 0) throw new Error(`ps exit ${exitCode}: ${stderr.trim()}`)
  return parsePsTable(stdout)
}

/** `readProcessTable` for the moment before the application ends, when nothing can be awaited any more. */
export function readProcessTableSync(): ProcessRow[] {
  if (process.platform === 'linux') {
    const read = (path: string) => {
      try {
        return readFileSync(path, 'utf8')
      } catch {
        return ''
      }
    }
    const pids = readdirSync('/proc').filter(isPidName)
    return pids.flatMap((pid) => procRow(pid, read(`/proc/${pid}/stat`), read(`/proc/${pid}/cmdline`)) ?? [])
  }
  assertListable()
  return parsePsTable(execFileSync('/bin/ps', psArgs, { encoding: 'utf8', timeout: psTimeoutMs, maxBuffer: 2 ** 24 }))
}

const isPidName = (name: string) => /^\d+$/.test(name)

function assertListable(): void {
  if (!canListProcesses(process.platform)) throw new Error(`processes cannot be listed on ${process.platform}`)
}

/** The row of one process; null when it has ended since the listing. */
function procRow(pid: string, stat: string, commandLine: string): ProcessRow | null {
  const parsed = parseProcStat(stat)
  if (!parsed) return null
  const args = commandLine.replaceAll('\0', ' ').trim() || `[${parsed.command}]`
  const mark = parsed.session === Number(pid) ? 's' : ''
  return { pid: Number(pid), ppid: parsed.ppid, pgid: parsed.pgid, stat: parsed.state + mark, args }
}

export function parsePsTable(output: string): ProcessRow[] {
  return output.split('\n').flatMap((line) => {
    const [, pid, ppid, pgid, stat, args] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s*(.*)$/.exec(line) ?? []
    if (!stat) return []
    return { pid: Number(pid), ppid: Number(ppid), pgid: Number(pgid), stat, args: args ?? '' }
  })
}

/** The processes below `pid`, those that left its process group among them. */
export async function listDescendants(pid: number): Promise<ProcessRow[]> {
  return descendantsOf(pid, await readProcessTable())
}

export function listDescendantsSync(pid: number): ProcessRow[] {
  return descendantsOf(pid, readProcessTableSync())
}

export function descendantsOf<Row extends { pid: number; ppid: number }>(pid: number, rows: readonly Row[]): Row[] {
  const children = Map.groupBy(rows, (row) => row.ppid)
  const found = new Set<Row>()
  const pending = [pid]
  for (let next = pending.pop(); next !== undefined; next = pending.pop()) {
    for (const child of children.get(next) ?? []) {
      if (child.pid === pid || found.has(child)) continue
      found.add(child)
      pending.push(child.pid)
    }
  }
  return [...found]
}

let inFlatpak: boolean | undefined

/** Whether we run inside a Flatpak sandbox, where the host's processes are out of sight. */
export function isFlatpakSandbox(): boolean {
  return (inFlatpak ??= process.platform === 'linux' && existsSync('/.flatpak-info'))
}

/** Names the set of process ids that ours belongs to; null where there is only one such set. */
export function ownPidNamespace(): string | null {
  if (process.platform !== 'linux') return null
  try {
    return /\d+/.exec(readlinkSync('/proc/self/ns/pid'))?.[0] ?? null
  } catch {
    return null
  }
}
