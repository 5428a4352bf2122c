/*
 * Reads the sign-in states of MCP servers by running the agent's program, and keeps them in three
 * places: a timed cache per target, the reads still running, which callers share, and the last
 * definite state of each server. `read` lists the servers, takes the cached answer or asks the
 * program, and falls back on the last definite state where the answer is unknown. `remember` sets
 * that state directly, and `drop` discards cached and running reads but leaves it alone.
 */
import { isSafeServerName, type McpAuthStatus } from '#common/agents/mcp-servers.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { McpAuthSupport } from '#backend/agents/adapters/mcp/mcp-support.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { runExecFile, type ExecResult } from '#backend/foundation/processes/run-program.ts'
import { describeFailure } from './failures.ts'
import { cacheKeyOf, createTargetCache, type CachePlace } from './target-cache.ts'
import type { AgentCommand, McpTargets, OpenTarget } from './targets.ts'

type Statuses = Record<string, McpAuthStatus>

/** Which servers are signed in, as the agent's own program tells it. */
export interface McpAuthStatuses {
  /**
   * `force` passes over the cache, yet still joins a read that is already running for the target.
   */
  read(target: OpenTarget, auth: McpAuthSupport, force: boolean): Promise<Statuses>
  remember(target: OpenTarget, name: string, status: McpAuthStatus): void
  drop(place: CachePlace): void
}

const lifetimeMs = 60_000
const statusTimeoutMs = 30_000
const readsAtOnce = 4

export const runAgentCommand = ({ command, args, cwd, env }: AgentCommand): Promise<ExecResult> =>
  runExecFile(command, args, statusTimeoutMs, { cwd, env })

export function createMcpAuthStatuses({ commandOf }: McpTargets, logger: ScopedLogger): McpAuthStatuses {
  const cache = createTargetCache<Statuses>(lifetimeMs)
  const running = new Map<string, Promise<Statuses>>()
  const lastKnown = new Map<string, McpAuthStatus>()

  /** Asks the program for the sign-in states of servers. Those without an answer are left out. */
  async function ask(target: OpenTarget, { status }: McpAuthSupport, names: string[]): Promise<Statuses> {
    if (status.per === 'context') {
      const run = await runAgentCommand(commandOf(target, status.args))
      if (run.exitCode !== 0) throw new Error('status read failed')
      // A Map, so that a server named `constructor` can't pick up a member inherited from
      // `Object.prototype`.
      const told = new Map(Object.entries(status.parse(run.stdout)))
      return Object.fromEntries(names.map((name) => [name, told.get(name) ?? 'unknown']))
    }
    const answers = await mapSettledWithConcurrency(names, readsAtOnce, async (name) => {
      // Such a name must not reach the command line. It still gets an answer, so it doesn't keep
      // the others from being cached.
      if (!isSafeServerName(name)) return [name, 'unknown'] as const
      const run = await runAgentCommand(commandOf(target, status.args(name)))
      const told = status.parse(run.stdout + run.stderr, name)
      // A failing exit code is tolerated as long as the output tells a state. Throwing leaves this
      // one name out and spares the rest.
      if (told === 'unknown' && run.exitCode !== 0) throw new Error('status read failed')
      return [name, told] as const
    })
    return Object.fromEntries(answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : [])))
  }

  function askOnce(target: OpenTarget, auth: McpAuthSupport, names: string[]): Promise<Statuses> {
    const key = cacheKeyOf(target)
    const shared = running.get(key)
    if (shared) return shared
    const store = cache.beginRead(target)
    const read: Promise<Statuses> = ask(target, auth, names)
      .catch((err) => failed(target, err))
      .then((statuses) => {
        // What was read before a sign-in or a sign-out is past.
        if (running.get(key) !== read) return {}
        running.delete(key)
        // An answer with names missing is returned but not cached, so the next read asks again.
        if (namesAll(statuses, names)) store(statuses)
        return statuses
      })
    running.set(key, read)
    return read
  }

  function failed({ adapterId }: OpenTarget, err: unknown): Statuses {
    logger.warn('mcp auth status not read', { adapterId, error: describeFailure(err) })
    return {}
  }

  return {
    async read(target, auth, force) {
      // A failed listing is logged and ends in an empty result; the caller sees no rejection.
      const rows = await target.support.list(target.context).catch((err) => void failed(target, err))
      const names = (rows ?? []).flatMap(({ server }) => (server.auth ? server.name : []))
      if (names.length === 0) return {}
      const cached = force ? undefined : cache.get(target)
      const statuses = cached && namesAll(cached, names) ? cached : await askOnce(target, auth, names)
      const settle = (name: string): McpAuthStatus => {
        const status = Object.hasOwn(statuses, name) ? statuses[name]! : 'unknown'
        // Only definite states are kept. After a remembered `signed-in`, a read that fails or says
        // `unknown` still shows `signed-in`.
        if (status !== 'unknown') lastKnown.set(cacheKeyOf(target, name), status)
        return lastKnown.get(cacheKeyOf(target, name)) ?? 'unknown'
      }
      return Object.fromEntries(names.map((name) => [name, settle(name)]))
    },
    remember: (target, name, status) => void lastKnown.set(cacheKeyOf(target, name), status),
    drop(place) {
      cache.drop(place)
      // The closing `\0` keeps a pair from matching a longer one that begins alike. A read whose
      // entry is deleted here resolves to `{}`.
      const prefix = place.cwd === null ? `${place.pair}\0` : cacheKeyOf(place)
      for (const key of running.keys()) if (key.startsWith(prefix)) running.delete(key)
    },
  }
}

const namesAll = (statuses: Statuses, names: string[]) => names.every((name) => Object.hasOwn(statuses, name))
