/*
 * Starts programs in Orbiters and keeps a pool of idle ones for terminals. A launch stages the
 * runtime, tries the pool if it is for a terminal, and otherwise starts a fresh Orbiter; both ways
 * describe the program alike and hand it over with the means to prepare its command late. New
 * paths are protected from the moment they are allocated until a launch has settled or the pool
 * has discarded its Orbiter. After a failure, files are deleted only if no process may still use
 * them and the session's record doesn't name their endpoint.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { NativeHookLaunchStatus } from './native-hook-launch.ts'
import type { OrbiterOwnerKind } from '#backend/storage/ledger/orbiter-sessions.ts'
import { logFolderName } from '../runtimes/session-folders.ts'
import { createShellPool, type ShellPool } from '../runtimes/shell-pool.ts'
import { removeSocket } from '../runtimes/socket-folders.ts'
import type { TimeStep } from '../runtimes/timed-step.ts'
import { PooledTakeRefusedError } from './errors.ts'
import type { HostContext } from './host-context.ts'
import { hostProgram, type HostProgramRequest, type PreparedLaunch } from './host-program.ts'
import { scopeHostLaunch } from './host-scope.ts'
import { findLaunchContext } from './launch-context.ts'
import { mcpTokenOfChat } from './mcp-token.ts'
import type { OpenedOrbiter } from './opened-orbiter.ts'
import type { OpenOrbiterAgent, OrbiterLaunch } from './orbiter-lifecycle.ts'
import type { OrbiterPaths, OrbiterRuntime } from './orbiter-paths.ts'
import { discardPooled, spawnPooled, takePooled, type PooledOrbiter } from './pooled-orbiter.ts'
import type { RuntimeProvider } from './runtime-provider.ts'
import type { AllocateSessionDirectory } from './session-directory.ts'
import { startOrbiter, type StartedOrbiter } from './start-orbiter.ts'
import type { DetachPolicy } from './survival-policy.ts'

export interface LaunchRequest {
  id: string
  ownerKind: OrbiterOwnerKind
  adapterId?: string
  launch: OrbiterLaunch
  assertLaunchCurrent?(launch: OrbiterLaunch): void
  recovery?: { version: number; state: unknown }
  mcp?: OpenOrbiterAgent['mcp']
  onSpawnDisposition?(disposition: NativeHookLaunchStatus): void
}

export interface OrbiterLauncher {
  /** Starts a program in an Orbiter of its own. No process of the id's last Orbiter may be left. */
  launch(request: LaunchRequest): Promise<OpenedOrbiter>
  readonly pool: ShellPool<PooledOrbiter>
  /** The paths of Orbiters that are being started, and that no record names yet. */
  readonly protectedPaths: ReadonlySet<string>
}

export interface LauncherOptions {
  installId: string
  policies: Record<OrbiterOwnerKind, DetachPolicy>
  provider: RuntimeProvider
  allocate: AllocateSessionDirectory
  timeStep: TimeStep
  /**
   * When false, the pool is never filled, and each terminal gets a fresh Orbiter.
   */
  terminalPool: boolean
}

export function createOrbiterLauncher(context: HostContext, options: LauncherOptions): OrbiterLauncher {
  const { logger, db, sockets, hostScope } = context
  const { installId, policies, provider, allocate, timeStep, terminalPool } = options
  const protectedPaths = new Set<string>()

  const pool = createShellPool<PooledOrbiter>({
    fill: fillPool,
    discard: async (pooled) => {
      // The folders go only if discardPooled answers true; otherwise they stay on disk, though
      // their protection ends as well.
      if (await discardPooled(context, pooled)) await removePaths(pooled.request.paths)
      release(pooled.request.paths)
    },
    ended: (pooled) => pooled.connection.closed,
    logger,
  })

  async function makePaths(runtimeRoot: string): Promise<OrbiterPaths> {
    const { directory, endpoint } = await allocate(runtimeRoot)
    protectedPaths.add(directory).add(endpoint)
    return { privateDirectory: directory, logDirectory: join(directory, logFolderName), endpoint }
  }

  function release({ privateDirectory, endpoint }: OrbiterPaths): void {
    protectedPaths.delete(privateDirectory)
    protectedPaths.delete(endpoint)
  }

  /** Deletes the folders of an Orbiter. What can't be deleted now, the garbage collection finds later. */
  async function removePaths({ privateDirectory, endpoint }: OrbiterPaths): Promise<void> {
    await rm(privateDirectory, { recursive: true, force: true }).catch(() => {})
    // An endpoint inside the private directory went with it, such as /run/a/s.sock in /run/a. One
    // elsewhere, such as /tmp/s.sock, is a socket file that needs its own removal; on Windows this
    // step is skipped.
    const isElsewhere = process.platform !== 'win32' && !endpoint.startsWith(privateDirectory)
    if (isElsewhere) await removeSocket(endpoint, sockets).catch(() => {})
  }

  /** Cleans up after a launch that left no record. */
  async function cleanUp(paths: OrbiterPaths, failure: unknown): Promise<void> {
    // An error without a noted context counts as proof that nothing runs, so whoever leaves a
    // process in doubt must note mayRun on the error before it gets here.
    if (!findLaunchContext(failure)?.mayRun) await removePaths(paths)
  }

  async function fillPool() {
    // Undefined tells the pool that there is nothing to add, which differs from the error thrown
    // when a start fails.
    if (!terminalPool || !(await provider.checked)?.ok) return undefined
    const runtime = await provider.stage()
    const paths = await makePaths(runtime.runtimeRoot)
    try {
      const request = { poolId: randomUUID(), installId, paths, runtime, ...policies.terminal }
      // On success the paths stay protected, because an idle Orbiter has no session whose record
      // could name them. Taking or discarding it releases them.
      return { key: poolKey(runtime), orbiter: await spawnPooled(context, request, timeStep) }
    } catch (err) {
      await cleanUp(paths, err)
      release(paths)
      throw err
    }
  }

  /** The key of the pool. An Orbiter in it serves every shell that would be started from the same files. */
  const poolKey = ({ runtimeRoot, runtimeDigests }: OrbiterRuntime) =>
    JSON.stringify([runtimeRoot, runtimeDigests, policies.terminal])

  async function startFresh(request: LaunchRequest, runtime: OrbiterRuntime): Promise<OpenedOrbiter> {
    const incarnationId = randomUUID()
    const paths = await makePaths(runtime.runtimeRoot)
    try {
      const started = await startOrbiter(
        context,
        { sessionId: request.id, incarnationId, installId, paths, runtime, ...policies[request.ownerKind] },
        timeStep,
      )
      // The await matters: without it the promise would leave the try block, and the clean-up and
      // release below would not wait for the program to be hosted.
      return await hostProgram(context, started, describeProgram(request, started, incarnationId))
    } catch (err) {
      // The id may still have the record of an earlier Orbiter, so it is the endpoint that tells
      // whether the record is about this one. If it is, the files belong to a recorded session and
      // must stay.
      if (db.getOrbiterSession(request.id)?.endpoint !== paths.endpoint) await cleanUp(paths, err)
      throw err
    } finally {
      release(paths)
    }
  }

  /** Takes an Orbiter from the pool; undefined when none is suitable. */
  async function takeFromPool(request: LaunchRequest, runtime: OrbiterRuntime): Promise<OpenedOrbiter | undefined> {
    // The key comes from the runtime just staged, so an Orbiter started from files with other
    // digests doesn't match.
    const pooled = pool.take(poolKey(runtime))
    if (!pooled) return undefined
    const { paths } = pooled.request
    try {
      const program = describeProgram(request, pooled, randomUUID())
      return await timeStep('orbiter.pool.take', () => takePooled(context, pooled, program))
    } catch (err) {
      const isRefusal = err instanceof PooledTakeRefusedError
      // A refusal brings its own verdict on whether the process has ended; for other errors the
      // noted context decides.
      const isGone = isRefusal ? err.exitProven : !findLaunchContext(err)?.mayRun
      if (isGone && db.getOrbiterSession(request.id)?.endpoint !== paths.endpoint) await removePaths(paths)
      // Only a refusal leads on to a fresh start. Any other error fails the whole launch.
      if (!isRefusal) throw err
      const fields = { sessionId: request.id, err }
      logger.warn('orbiter: a pooled shell orbiter was refused; starting a fresh one', fields)
      return undefined
    } finally {
      release(paths)
    }
  }

  function describeProgram(request: LaunchRequest, started: StartedOrbiter, incarnationId: string): HostProgramRequest {
    const { id, ownerKind, launch, recovery = { version: 1, state: {} } } = request
    // Read before the new program is hosted, while the record can still be that of the incarnation
    // to be replaced. Without a record the key is left out.
    const replaces = db.getOrbiterSession(id)?.incarnationId
    return {
      sessionId: id,
      ownerKind,
      incarnationId,
      ...(replaces !== undefined && { replaces }),
      // Put off until it is called, since the final command depends on the bearer token and MCP
      // port of the Orbiter that was chosen.
      prepareLaunch: () => prepareLaunch(request, started),
      recovery,
      // Checks the launch as it was requested, not the variant that prepareLaunch may put in its
      // place.
      assertCurrent: () => request.assertLaunchCurrent?.(launch),
      onDisposition: (disposition) => request.onSpawnDisposition?.(disposition),
    }
  }

  async function prepareLaunch(
    { launch: planned, mcp }: LaunchRequest,
    { bearerToken, connection, request: { paths } }: StartedOrbiter,
  ): Promise<PreparedLaunch> {
    const variables = mcpVariables(mcp, connection.welcome.mcpPort)
    // The agent may offer another launch once the URL is known. Without a URL, or if it offers
    // none, the planned launch stands.
    const launch = (variables.MCP_URL && (await mcp?.launchWith?.(variables.MCP_URL))) || planned
    const { command, args, cwd, pty, readsMcpToken } = launch
    const ofChat = readsMcpToken && { MCP_TOKEN: mcpTokenOfChat(bearerToken) }
    // Later entries win: the MCP variables override the launch's own environment, and the token
    // derived for the chat overrides the general MCP_TOKEN.
    const plain = { argv: [command, ...args], env: { ...launch.env, ...variables, ...ofChat } }
    const { launch: scoped, hostBridge } = hostScope
      ? await scopeHostLaunch(plain, paths.privateDirectory, { userSystemd: await hostScope.userSystemd(), logger })
      : { launch: plain }
    const { argv, env } = scoped
    // Scoping may change the arguments and environment, while the folder and terminal settings
    // still come from the unscoped launch.
    return { launch: { argv, cwd, env, ...(pty && { pty }) }, ...(hostBridge && { hostBridge }) }
  }

  return {
    pool,
    protectedPaths,
    async launch(request) {
      const runtime = await provider.stage(request.adapterId)
      const isShell = request.ownerKind === 'terminal'
      const opened = (isShell && (await takeFromPool(request, runtime))) || (await startFresh(request, runtime))
      // Reached only after a success, pooled or fresh. A failed launch throws before this and
      // leaves the pool's failures as they are.
      if (isShell) {
        pool.clearFailures()
        pool.refill()
      }
      return opened
    },
  }
}

function mcpVariables(mcp: OpenOrbiterAgent['mcp'], port: number | undefined): Record<string, string> {
  return mcp && port ? { MCP_URL: `http://127.0.0.1:${port}/mcp`, MCP_TOKEN: mcp.token } : {}
}
