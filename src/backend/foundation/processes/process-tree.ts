import {
  isLauncher,
  isProgram,
  matchesHostProcess,
  matchesMcpServerProcess,
  normaliseRow,
  programKey,
} from './process-kinds.ts'
import type { HostProcess, McpServerSpec, ProcessEntry } from './process-kinds.ts'
import { canListProcesses, descendantsOf, isFlatpakSandbox, readProcessTable } from './process-table.ts'
import type { ProcessRow } from './process-table.ts'

export interface OrbiterProcesses {
  rootPid: number
  processes: readonly Omit<ProcessRow, 'stat'>[]
}

export interface ProcessTreeRequest {
  /** The process to look below: the agent program of a chat session, or the one of a terminal session's terminal. */
  rootPid?: number
  adapterId: string
  mcpServers: readonly McpServerSpec[]
  hostProcesses?: readonly HostProcess[]
  readOrbiterProcesses: () => Promise<OrbiterProcesses | null>
  /** The answer inside a Flatpak sandbox, which cannot see the host's processes. */
  clearUnderFlatpak?: boolean
}

export type ProcessTreeVerdict = { clear: true } | { clear: false; reason: string }

export interface ProcessTreeDependencies {
  platform: NodeJS.Platform
  flatpak: boolean
  readProcessTable: () => Promise<ProcessRow[]>
  /** Base names of our own programs that run under an agent. */
  orbiterExecutable: string
  helperScripts: readonly string[]
}

/** Answers whether an agent is idle: nothing runs under it but what always does. Any doubt is "not clear". */
export function createProcessTreeLister(dependencies: Partial<ProcessTreeDependencies> = {}) {
  const {
    platform = process.platform,
    flatpak = isFlatpakSandbox(),
    readProcessTable: readTable = readProcessTable,
    orbiterExecutable = 'orvane-orbiter',
    helperScripts = ['hook-relay', 'mcp-proxy'],
  } = dependencies
  const isWindows = platform === 'win32'
  const orbiter = programKey(orbiterExecutable)
  const helpers = helperScripts.map(programKey)

  /** The processes as they are now, or the reason why there is nothing to look at. */
  async function takeSnapshot(request: ProcessTreeRequest): Promise<Snapshot | string> {
    const fromOrbiter = await readOrNull(request.readOrbiterProcesses)
    if (fromOrbiter) return { rootPid: fromOrbiter.rootPid, rows: fromOrbiter.processes, isFromOrbiter: true }
    if (!canListProcesses(platform)) return `processes cannot be listed on ${platform}`
    const { rootPid } = request
    if (rootPid === undefined || !Number.isSafeInteger(rootPid) || rootPid < 1) return 'the agent process id is unknown'
    const table = await readOrNull(readTable)
    if (!table) return 'the process table could not be read'
    return { rootPid, rows: table.filter((row) => !row.stat.startsWith('Z')), isFromOrbiter: false }
  }

  return async (request: ProcessTreeRequest): Promise<ProcessTreeVerdict> => {
    if (flatpak) {
      if (request.clearUnderFlatpak) return { clear: true }
      return notClear("the Flatpak sandbox cannot see the agent's host processes")
    }
    const snapshot = await takeSnapshot(request)
    if (typeof snapshot === 'string') return notClear(snapshot)

    const { rootPid, isFromOrbiter } = snapshot
    const entries = snapshot.rows
      .map((row) => normaliseRow(row, isWindows))
      .filter((entry) => !(isWindows && entry.key === 'conhost'))
    const root = entries.find((entry) => entry.pid === rootPid)
    if (!root) return notClear(`the agent process (pid ${rootPid}) is not in the process table`)

    const busy = findBusyDescendant(root, entries, {
      isFromOrbiter,
      isHostRoot: (entry) => isProgram(entry, orbiter),
      isExempt: (entry) =>
        isProgram(entry, orbiter) ||
        entry.argv.some((arg) => helpers.includes(programKey(arg))) ||
        request.mcpServers.some((server) => matchesMcpServerProcess(entry, server, isWindows)),
      isHostProcess: (entry) => (request.hostProcesses ?? []).some((host) => matchesHostProcess(entry, host)),
    })
    return busy ? notClear(`${busy.name} (pid ${busy.pid}) is running under the agent`) : { clear: true }
  }
}

interface Snapshot {
  rootPid: number
  rows: readonly Omit<ProcessRow, 'stat'>[]
  isFromOrbiter: boolean
}

async function readOrNull<T>(read: () => Promise<T>): Promise<T | null> {
  try {
    return await read()
  } catch {
    return null
  }
}

const notClear = (reason: string) => ({ clear: false, reason }) as const

interface WalkRules {
  /** The list comes from the Orbiter and holds the agent's processes only, so every one of them counts. */
  isFromOrbiter: boolean
  /** Whether the root only runs the agent and isn't the agent itself. */
  isHostRoot: (entry: ProcessEntry) => boolean
  isExempt: (entry: ProcessEntry) => boolean
  isHostProcess: (entry: ProcessEntry) => boolean
}

function findBusyDescendant(
  root: ProcessEntry,
  entries: readonly ProcessEntry[],
  rules: WalkRules,
): ProcessEntry | undefined {
  const children = Map.groupBy(
    entries.filter((entry) => entry !== root),
    (entry) => entry.ppid,
  )
  const childrenOf = (entry: ProcessEntry) => children.get(entry.pid) ?? []
  const seen = new Set([root.pid])

  const visitAll = (some: readonly ProcessEntry[], hostsAllowed: boolean): ProcessEntry | undefined => {
    for (const entry of some) {
      const busy = visit(entry, hostsAllowed)
      if (busy) return busy
    }
    return undefined
  }
  const visit = (entry: ProcessEntry, hostsAllowed: boolean): ProcessEntry | undefined => {
    if (seen.has(entry.pid)) return undefined
    seen.add(entry.pid)
    if (rules.isExempt(entry)) return undefined
    if (hostsAllowed && rules.isHostProcess(entry)) return visitAll(childrenOf(entry), true)
    const below = childrenOf(entry)
    return isLauncher(entry) && below.length > 0 ? visitAll(below, false) : entry
  }
  /** The agent behind a process: a launcher that has started something stands for what it started. */
  const startedBy = (entry: ProcessEntry): readonly ProcessEntry[] => {
    const started = isLauncher(entry) ? childrenOf(entry) : []
    return started.length > 0 ? started : [entry]
  }

  const agents = rules.isHostRoot(root) ? childrenOf(root).flatMap(startedBy) : startedBy(root)
  if (agents.length === 0) return root
  for (const entry of rules.isHostRoot(root) ? [...childrenOf(root), ...agents] : agents) seen.add(entry.pid)
  for (const agent of agents) {
    const busy = visitAll(childrenOf(agent), true)
    if (busy) return busy
  }

  if (!rules.isFromOrbiter && root.pgid !== root.pid) return undefined
  const tree = new Set([root, ...descendantsOf(root.pid, entries)])
  const strays = entries.filter((entry) => !tree.has(entry) && (rules.isFromOrbiter || entry.pgid === root.pgid))
  const strayPids = new Set(strays.map((entry) => entry.pid))
  return visitAll(
    strays.filter((entry) => !strayPids.has(entry.ppid)),
    false,
  )
}
