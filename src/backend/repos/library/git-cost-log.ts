/*
 * Counts git processes by verb and working directory and logs the totals at an interval, with a
 * last report on disposal. Processes started through its spawn are counted on the way, and others
 * are reported through count. Usage figures come from functions that are attached later, so
 * reports before that lack them.
 */
import { spawn } from 'node:child_process'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { parseGitCommandLine } from '#backend/git/process/command-line.ts'
import type { Spawn } from '#backend/git/process/start-process.ts'

type Reporters = Partial<Record<'inUseRepos' | 'cacheUsage' | 'watchUsage', () => unknown>>

export interface GitCostLog {
  spawn: Spawn
  /** For a process that somebody else starts. */
  count: (args: readonly string[], cwd: string | undefined) => void
  attach(reporters: Reporters): void
  dispose(): void
}

/**
 * The two limits keep the map and the set from growing without end in a long run.
 */
const maxOperations = 64
const maxCwds = 1000
const overflowKey = '(other)'

/** Counts git processes, and logs now and then what git costs. */
export function createGitCostLog({
  logger,
  intervalMs = 30_000,
}: {
  logger: ScopedLogger
  intervalMs?: number
}): GitCostLog {
  const log = logger.child('perf')
  const startedAt = performance.now()
  const byOperation = new Map<string, number>()
  const cwds = new Set<string>()
  const reporters: Reporters = {}
  let [spawns, reported, cwdsDropped] = [0, 0, 0]
  let disposed = false

  // A reporter that is missing or throws gives undefined, so it cannot spoil the rest of the
  // report.
  function ask(name: keyof Reporters): unknown {
    try {
      return reporters[name]?.()
    } catch {
      return undefined
    }
  }

  function report(final: boolean) {
    // Verbs are sorted by count and then by name: fetch 3, log 5 and add 3 come out as log, add,
    // fetch.
    log.info('git cost', {
      final,
      uptimeMs: Math.round(performance.now() - startedAt),
      spawns,
      spawnsSinceLast: spawns - reported,
      byOperation: Object.fromEntries([...byOperation].sort(([a, m], [b, n]) => n - m || a.localeCompare(b))),
      cwds: cwds.size,
      ...(cwdsDropped > 0 && { cwdsDropped }),
      inUseRepos: ask('inUseRepos'),
      cache: ask('cacheUsage'),
      watch: ask('watchUsage'),
    })
    reported = spawns
  }

  function count(args: readonly string[], cwd = '') {
    const { verb } = parseGitCommandLine(args)
    // After 64 verbs a new one is counted under the overflow key, while known ones keep their own
    // count.
    const key = byOperation.has(verb) || byOperation.size < maxOperations ? verb : overflowKey
    byOperation.set(key, (byOperation.get(key) ?? 0) + 1)
    spawns++
    if (cwds.has(cwd) || cwds.size < maxCwds) cwds.add(cwd)
    else cwdsDropped++
  }

  // The false is passed to report as final. Without unref the timer would keep the process alive.
  const timer = setInterval(report, intervalMs, false).unref()
  return {
    count,
    spawn(command, args, options) {
      // Counted before the start, so a process that fails to start is included.
      count(args, options.cwd?.toString())
      return spawn(command, args, options)
    },
    attach: (more) => void Object.assign(reporters, more),
    dispose() {
      // A second call must not log another final report.
      if (disposed) return
      disposed = true
      clearInterval(timer)
      report(true)
    },
  }
}
