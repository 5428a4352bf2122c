import type { ExecResult } from '#backend/foundation/processes/run-program.ts'
import { runAgentProgram } from './agent-program.ts'
import { fileIdentity } from './file-identity.ts'

export interface VersionProbeOptions {
  /** How old a remembered answer may be, in milliseconds. */
  maxAgeMs?: number
  parse?: (output: ExecResult) => string | null
  timeoutMs?: number
}

/** Tells the versions of installed programs, and asks again when a program's file has changed. */
export interface ProgramVersions {
  /** The version of a program; null when it doesn't tell. Then it is asked again the next time. */
  probeProgramVersion(path: string, options?: VersionProbeOptions): Promise<string | null>
  forget(path?: string): void
}

const versionTimeoutMs = 15_000

interface RunningProbe {
  identity: string
  startedAt: number
  version: Promise<string | null>
}

export function createProgramVersions({
  run = runAgentProgram,
  now = Date.now,
}: { run?: typeof runAgentProgram; now?: () => number } = {}): ProgramVersions {
  const known = new Map<string, { identity: string; version: string; probedAt: number }>()
  const running = new Map<string, RunningProbe>()

  async function probe(path: string, { parse = parseVersion, timeoutMs = versionTimeoutMs }: VersionProbeOptions) {
    return parse(await run(path, ['--version'], { timeoutMs }))
  }

  return {
    async probeProgramVersion(path, options = {}) {
      const identity = fileIdentity(path)
      if (identity === null) return null
      const { maxAgeMs = Infinity } = options
      const isFresh = (at: number) => at <= now() && now() - at <= maxAgeMs
      const cached = known.get(path)
      if (cached?.identity === identity && isFresh(cached.probedAt)) return cached.version
      const joined = running.get(path)
      if (joined?.identity === identity && isFresh(joined.startedAt)) return joined.version

      const started: RunningProbe = { identity, startedAt: now(), version: probe(path, options) }
      running.set(path, started)
      try {
        const version = await started.version
        if (version !== null && running.get(path) === started) {
          known.set(path, { identity, version, probedAt: started.startedAt })
        }
        return version
      } finally {
        if (running.get(path) === started) running.delete(path)
      }
    },
    forget(path) {
      for (const cache of [known, running]) {
        if (path === undefined) cache.clear()
        else cache.delete(path)
      }
    },
  }
}

/** The version in a program's answer: the first thing that looks like one. */
export function parseVersion({ stdout, exitCode }: Pick<ExecResult, 'stdout' | 'exitCode'>): string | null {
  if (exitCode !== 0) return null
  return /(?<![\w.])v?(\d+\.\d+(?:\.\d+)*(?:[-+][\w.+-]*\w)?)/.exec(stdout)?.[1] ?? null
}
