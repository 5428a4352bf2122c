import { readFile } from 'node:fs/promises'
import { parseProcStat } from '#backend/foundation/processes/process-table.ts'

/** The program that reads the terminal of a shell: the shell itself, or something that it runs. */
export type ForegroundReading =
  | 'shell'
  | 'unknown'
  | { kind: 'job'; pgid: number; argv: string[] }
  | { kind: 'job'; pgid: number; commandLine: string }

/** Reads the foreground of a shell by its process id. Never fails. */
export type ForegroundReader = (shellPid: number) => Promise<ForegroundReading>

/** Finds the foreground job on Linux, where a few small files tell. */
export function foregroundJobOf(
  readText: (path: string) => Promise<string> = (path) => readFile(path, 'utf8'),
): ForegroundReader {
  const argvOf = async (pid: number) => {
    const commandLine = await readText(`/proc/${pid}/cmdline`).catch(() => '')
    return commandLine.split('\0').filter((word) => word !== '')
  }

  /** The command line of a process group. When the group has outlived its leader, that of the shell's child in it. */
  const argvOfMember = async (shellPid: number, pgid: number) => {
    const children = await readText(`/proc/${shellPid}/task/${shellPid}/children`).catch(() => '')
    for (const child of children.split(' ').filter(Boolean)) {
      const stat = await readText(`/proc/${child}/stat`).catch(() => '')
      if (parseProcStat(stat)?.pgid === pgid) return argvOf(Number(child))
    }
    return []
  }

  return async (shellPid) => {
    try {
      const groups = parseTerminalGroups(await readText(`/proc/${shellPid}/stat`))
      if (!groups) return 'unknown'
      const { pgid, foreground } = groups
      if (foreground === pgid) return 'shell'
      if (foreground < 1) return 'unknown'
      let argv = await argvOf(foreground)
      if (argv.length === 0) argv = await argvOfMember(shellPid, foreground)
      if (argv.length === 0) argv = [(await readText(`/proc/${foreground}/comm`)).trim()].filter(Boolean)
      return argv.length > 0 ? { kind: 'job', pgid: foreground, argv } : 'unknown'
    } catch {
      return 'unknown'
    }
  }
}

/** Reads the shell's own process group, and the group that reads its terminal now. */
function parseTerminalGroups(stat: string): { pgid: number; foreground: number } | undefined {
  const pgid = parseProcStat(stat)?.pgid
  const foreground = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[5])
  return pgid && Number.isInteger(foreground) ? { pgid, foreground } : undefined
}
