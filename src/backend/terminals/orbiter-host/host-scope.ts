import { randomBytes } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, relative } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import {
  hostScopeCommand,
  hostScopeMarker,
  parseHostScopeMarker,
  wrapHostLaunch,
  type HostLaunch,
} from '#backend/foundation/processes/host-launch.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { parseProcStat } from '#backend/foundation/processes/process-table.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import type { OrbiterHostBridge, OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import type { Liveness } from '../runtimes/lease-owner.ts'
import { OrbiterHostError } from './errors.ts'
import type { HostContext } from './host-context.ts'

/** How long an agent outside of the sandbox may take to end before it is forced. */
const graceSeconds = 5
const stopTimeoutMs = 5000
const commandTimeoutMs = 5000
const pollMs = 100

export type HostScope = Exclude<OrbiterHostBridge, { kind: 'unscoped' }>

/** Finds and ends agents that run outside of the sandbox, where their Orbiter can't see them. */
export interface HostScopeService {
  scopeLiveness(scope: HostScope): Promise<Liveness>
  stopScope(scope: HostScope, timeoutMs: number): Promise<'stopped' | 'running'>
  /** Whether the host lets the person's own programs run in systemd units. */
  userSystemd(): Promise<boolean>
}

/** The program through which every command leaves the sandbox. */
const hostSpawn = wrapHostLaunch('', [], { flatpak: true, forwardEnv: [] }).command

export function createHostScopeService({
  logger,
  flatpak = true,
}: {
  logger: ScopedLogger
  /** Whether we run in a Flatpak sandbox. False runs the commands right here. */
  flatpak?: boolean
}): HostScopeService {
  let hasUserSystemd: Promise<boolean> | undefined

  async function run(command: readonly string[], timeoutMs = commandTimeoutMs) {
    const [program, ...rest] = command
    if (!program) throw new Error('Empty host scope command')
    const wrapped = wrapHostLaunch(program, rest, { flatpak, forwardEnv: [] })
    const result = await runExecFile(wrapped.command, wrapped.args, timeoutMs, { cwd: '/' })
    const { stdout, stderr, exitCode, noExitStatus, timedOut = false } = result
    return { code: noExitStatus ? null : exitCode, stdout, stderr, timedOut }
  }

  async function unitLiveness(base: string): Promise<Liveness> {
    const { code, stdout } = await run(['systemctl', '--user', 'show', '-p', 'ActiveState', '--value', `${base}.scope`])
    const state = code === 0 ? stdout.trim() : ''
    if (state === 'inactive' || state === 'failed') return 'dead'
    return state === '' ? 'unknown' : 'alive'
  }

  async function processLiveness({ pid, startIdentity }: ProcessIdentity): Promise<Liveness> {
    const script = 'cat /proc/sys/kernel/random/boot_id && if [ -d "/proc/$1" ]; then cat "/proc/$1/stat"; fi'
    const { code, stdout } = await run(['/bin/sh', '-c', script, 'sh', String(pid)])
    if (code !== 0) return 'unknown'
    const found = parseHostScopeMarker(stdout)
    const isZombie = parseProcStat(stdout.split('\n')[1] ?? '')?.state === 'Z'
    return found?.identity.startIdentity === startIdentity && !isZombie ? 'alive' : 'dead'
  }

  async function scopeLiveness(scope: HostScope): Promise<Liveness> {
    if (scope.kind === 'scope') return unitLiveness(scope.base)
    const process = await readMarker(scope.dir)
    return process ? processLiveness(process) : 'unknown'
  }

  async function endPolitely(scope: HostScope, timeoutMs: number): Promise<void> {
    if (scope.kind === 'scope') {
      await run(['systemctl', '--user', 'stop', `${scope.base}.scope`], timeoutMs)
      return
    }
    const process = await readMarker(scope.dir)
    if (!process) return
    await run(killCommand(process, 'TERM'))
    const deadline = performance.now() + timeoutMs / 2
    while (performance.now() < deadline) {
      if ((await processLiveness(process)) === 'dead') return
      await sleep(pollMs)
    }
    await run(killCommand(process, 'KILL'))
    await sleep(pollMs)
  }

  return {
    scopeLiveness,
    async stopScope(scope, timeoutMs) {
      await endPolitely(scope, timeoutMs)
      const liveness = await scopeLiveness(scope)
      if (liveness !== 'dead') logger.debug('orbiter: a host agent did not stop', { ...scope, liveness })
      return liveness === 'dead' ? 'stopped' : 'running'
    },
    userSystemd: () =>
      (hasUserSystemd ??= run(['systemctl', '--user', 'show-environment']).then(({ code }) => code === 0)),
  }
}

async function readMarker(dir: string): Promise<ProcessIdentity | null> {
  try {
    return parseHostScopeMarker(await readFile(hostScopeMarker(dir), 'utf8'))?.identity ?? null
  } catch (err) {
    if (isMissing(err)) return null
    throw err
  }
}

/**
 * A command that checks a process and kills it in one program on the host. Between two programs, the pid could pass to
 * another process.
 */
function killCommand({ pid, startIdentity }: ProcessIdentity, signal: string): string[] {
  const script =
    'pid=$1 ticks=$2 signal=$3; stat=$(cat "/proc/$pid/stat") || exit 0; set -- ${stat##*) }; ' +
    '[ "${20}" = "$ticks" ] || exit 0; kill -s "$signal" -- "-$pid" 2>/dev/null || kill -s "$signal" "$pid"'
  return ['/bin/sh', '-c', script, 'sh', String(pid), startIdentity.split(':').at(-1) ?? '', signal]
}

/**
 * Makes an agent that runs outside of the sandbox findable there. `sessionFolder` must be the same folder on both
 * sides, as all folders in the home are.
 */
export async function scopeHostLaunch(
  launch: HostLaunch,
  sessionFolder: string,
  { userSystemd, logger, home = homedir() }: { userSystemd: boolean; logger: ScopedLogger; home?: string },
): Promise<{ launch: HostLaunch; hostBridge?: OrbiterHostBridge }> {
  if (launch.argv[0] !== hostSpawn) return { launch }
  if (/^(\.\.|\/|$)/.test(relative(home, sessionFolder))) {
    logger.info('orbiter: launching a host agent unmarked, outside the home folder', { userSystemd })
    return { launch, hostBridge: { kind: 'unscoped' } }
  }
  const dir = join(sessionFolder, 'host-scope')
  const base = userSystemd ? `orvane-${randomBytes(16).toString('hex')}` : undefined
  const scoped = hostScopeCommand(launch, base === undefined ? { dir } : { dir, base, graceSeconds })
  await mkdir(dir, { mode: 0o700 })
  return { launch: scoped, hostBridge: base === undefined ? { kind: 'pid', dir } : { kind: 'scope', base, dir } }
}

/**
 * Makes sure that an agent is gone which an Orbiter started outside of the sandbox, and ends it if need be. Fails when
 * that can't be proven.
 */
export async function requireHostAgentEnded(
  { hostScope, logger }: HostContext,
  { hostBridge, sessionId, incarnationId }: OrbiterSessionRecord,
): Promise<void> {
  if (!hostBridge) return
  const unknown = (message: string) =>
    new OrbiterHostError('orbiter-identity-unknown', message, { unproven: 'host-agent' })
  if (hostBridge.kind === 'unscoped') {
    throw unknown('Host agent runs outside the sandbox with no scope, so its end cannot be established')
  }
  const liveness = hostScope ? await hostScope.scopeLiveness(hostBridge).catch(() => 'unknown') : 'unknown'
  if (liveness === 'dead') return
  if (liveness !== 'alive') throw unknown('Host agent scope could not be read to establish its end')
  if ((await hostScope?.stopScope(hostBridge, stopTimeoutMs)) !== 'stopped') {
    throw new OrbiterHostError('busy', 'Host agent scope is still running and did not stop')
  }
  logger.info('orbiter: stopped a host agent its orbiter left running', { sessionId, incarnationId })
}
