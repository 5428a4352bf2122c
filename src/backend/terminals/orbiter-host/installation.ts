/*
 * Joins the ledger, the leases, the runtime files and the launcher into the one object through
 * which a back end starts, takes over, stops and clears away Orbiters. Opening an agent or a shell
 * forks on `launch`: without it the running Orbiter is claimed and connected to, with it the last
 * incarnation is cleared away before a new one starts. The steps share one context with the
 * database, the timing and the process probe. Whoever claims a session has to release it again
 * when a later step fails, or the next attempt would find it taken. `checkRuntime` proves the
 * runtime and only then fills the pool of idle shells.
 */
import type { NativeHookLaunchStatus } from './native-hook-launch.ts'
import { checkProcessLiveness, readOwnIdentity, type ProbeOptions } from '#backend/foundation/processes/identity.ts'
import { isFlatpakSandbox } from '#backend/foundation/processes/process-table.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { OrbiterLedgerStore } from '#backend/storage/ledger/orbiter-ledger.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { collectGarbage } from '../runtimes/collect-garbage.ts'
import type { RuntimeLease } from '../runtimes/lease.ts'
import type { Liveness } from '../runtimes/lease-owner.ts'
import type { RootCheckResult } from '../runtimes/repair-loop.ts'
import { alternativeRuntimeRoots, type RuntimeSettings } from '../runtimes/runtime-settings.ts'
import { scrubShellLaunch } from '../runtimes/scrub-shell-launch.ts'
import type { SelfCheckOptions } from '../runtimes/self-check.ts'
import type { SocketFolderSettings } from '../runtimes/socket-folders.ts'
import { createStepTimer } from '../runtimes/timed-step.ts'
import { bindAgent, readRuntimeTrees } from './agent-binding.ts'
import { connectOrbiter } from './connect.ts'
import { endAndRelease } from './end-orbiter.ts'
import { OrbiterHostError } from './errors.ts'
import { orbiterTiming, type HostContext, type OrbiterTiming } from './host-context.ts'
import { createHostScopeService, requireHostAgentEnded } from './host-scope.ts'
import { createOrbiterLauncher } from './launcher.ts'
import { orbiterLiveness } from './liveness.ts'
import { OpenedOrbiter } from './opened-orbiter.ts'
import type { OpenOrbiterAgent, OrbiterAgentBinding, OrbiterLaunch, OrbiterLifecycle } from './orbiter-lifecycle.ts'
import { claimOwner, releaseOwner, scopeOf } from './owner-claim.ts'
import { isStopped } from './recovery-marks.ts'
import { createRetirement } from './retirement.ts'
import { createRuntimeProvider } from './runtime-provider.ts'
import { createSessionDirectories } from './session-directory.ts'
import { removeStoppedArtifacts } from './stopped-artifacts.ts'
import { isForeignIncarnation } from './survival-policy.ts'

export interface OrbiterInstallationOptions {
  db: OrbiterLedgerStore
  settings: RuntimeSettings
  logger: ScopedLogger
  /** Whether Orbiters end soon after this back end, at their detach limit at the latest. */
  ephemeral?: boolean
  /** The folder of the application's own files, on which a shell must not depend. */
  installRoot?: string
  /**
   * Further folders that may hold published runtimes. The provider gets them as a fallback, and a
   * collection goes through them as well.
   */
  alternativeRoots?: readonly string[]
  sockets?: SocketFolderSettings
  staleSessionMinAgeMs?: number
  /**
   * Replaces single values of `orbiterTiming`; those not given keep their default.
   */
  timing?: Partial<OrbiterTiming>
  selfCheck?: Pick<SelfCheckOptions, 'probeOrbiter' | 'selfCheckTimeoutMs' | 'runtimeRootUid'>
}

export interface OrbiterInstallation extends OrbiterLifecycle {
  /** Proves once that Orbiters run on this machine, and then keeps one ready for the next shell. Never fails. */
  checkRuntime(reportError?: (error: unknown) => void): Promise<RootCheckResult>
}

/** The Orbiters of one data folder. Each back end creates this once. */
export function createOrbiterInstallation(options: OrbiterInstallationOptions): OrbiterInstallation {
  const { db, settings, logger, ephemeral = false, installRoot, sockets = {} } = options
  const { alternativeRoots = alternativeRuntimeRoots() } = options
  const { installId, sourceRoot, runtimeRoot, terminalPool } = settings
  const timeStep = createStepTimer(logger)
  // One object, shared by reference with the context and the liveness checks. `checkRuntime` may
  // add a command to it later, which a copy made here would miss.
  const probe: ProbeOptions = {}
  const context: HostContext = {
    db,
    dataDirectoryInstallId: installId,
    logger,
    timing: { ...orbiterTiming, ...options.timing },
    sockets,
    ...(isFlatpakSandbox() && { hostScope: createHostScopeService({ logger }) }),
    probe,
  }
  // Agents and shells differ only in how long they may run with no back end attached.
  const policies = {
    agent: { ephemeral, maxDetachedMs: settings.maxDetachedMs },
    terminal: { ephemeral, maxDetachedMs: settings.shellMaxDetachedMs },
  }
  const provider = createRuntimeProvider({
    sourceRoot,
    runtimeRoot,
    alternativeRoots,
    logger,
    timeStep,
    ...options.selfCheck,
  })
  const allocate = createSessionDirectories({ installId, sockets, timeStep })
  const launcher = createOrbiterLauncher(context, { installId, policies, provider, allocate, timeStep, terminalPool })
  const retireIfDead = createRetirement(context)
  const identityLiveness = async (identity: Parameters<typeof checkProcessLiveness>[0]) =>
    (await checkProcessLiveness(identity, probe)).liveness

  // A row that another installation wrote counts as absent here, so its files aren't removed on
  // behalf of this one.
  const ownRecord = (id: string) => {
    const record = db.getOrbiterSession(id)
    return record?.installId === installId ? record : undefined
  }

  // Hands over a function and not a record, so that the ledger can be read at the time of the
  // removal.
  const removeArtifacts: OrbiterLifecycle['removeStoppedArtifacts'] = (id, removal) =>
    removeStoppedArtifacts(context, () => ownRecord(id), removal)

  // Does nothing for an unknown or already stopped session. Otherwise the claim comes first, so an
  // Orbiter that another living back end owns is refused as busy and not ended under it.
  async function stopExisting(id: string): Promise<void> {
    const record = db.getOrbiterSession(id)
    if (!record || isStopped(record)) return
    await endAndRelease(context, await claimOwner(context, record))
  }

  /** Makes sure that nothing of the last incarnation runs when the next one starts. */
  async function makeRoom(id: string): Promise<void> {
    const record = db.getOrbiterSession(id)
    if (!record) return
    if ((await retireIfDead(id)) === 'running') {
      const agent = record.agent && (await identityLiveness(record.agent))
      // Only an agent proven dead lets the launch go on. An agent that was never recorded gives
      // `null` and an unclear one `unknown`, and both count as busy. For a foreign incarnation
      // even `dead` isn't enough, because its pids belong to another PID namespace.
      if (agent !== 'dead' || isForeignIncarnation(record)) {
        throw new OrbiterHostError('busy', 'Orbiter session already has a live orbiter')
      }
      // Only the Orbiter of an agent that has ended is left.
      await stopExisting(id)
    }
    // A back end that was killed right after it had ended the Orbiter still stands there as its owner.
    const ended = db.getOrbiterSession(id)
    // Claiming works only when the recorded owner is gone, and the claim is given back at once:
    // its one purpose is to clear the dead owner out of the row.
    if (ended?.owner) releaseOwner(context, await claimOwner(context, ended))
    // A folder that can't be deleted is logged and left, since it is no reason to refuse the new
    // launch.
    await removeArtifacts(id, { sessionDirectory: true }).catch((err: unknown) =>
      logger.warn('orbiter: kept the folder of an ended orbiter', { err, sessionId: id }),
    )
  }

  /** Takes over an Orbiter that has outlived the back end which started it. */
  async function reattach(id: string): Promise<OpenedOrbiter> {
    const existing = db.getOrbiterSession(id)
    if (!existing || isStopped(existing)) throw new OrbiterHostError('orbiter-dead', 'Session has no running orbiter')
    const owned = await claimOwner(context, existing)
    try {
      // An unknown spawn is accepted here because the Orbiter itself can settle it: its welcome
      // names the program that it hosts, and `noteAgent` writes that down.
      const connection = await connectOrbiter(context, owned.record, { allowUnknownSpawn: true })
      try {
        return new OpenedOrbiter(context, { ...owned, record: noteAgent(owned, connection) }, connection)
      } catch (err) {
        // A failure in here undoes two things in turn: the connection is closed first, then the
        // outer handler releases the claim. When connecting itself fails, only the claim is
        // released.
        connection.close()
        throw err
      }
    } catch (err) {
      releaseOwner(context, owned)
      throw err
    }
  }

  /**
   * Notes the program that an Orbiter hosts, in case the last back end ended between starting the program and noting
   * it.
   */
  function noteAgent(owned: Parameters<typeof scopeOf>[0], { welcome }: OpenedOrbiter['connection']) {
    const { record } = owned
    if (record.agent) return record
    const { processIdentity: agent } = welcome
    if (!agent) throw new OrbiterHostError('spawn-failed', 'Orbiter hosts no program')
    const updatedAt = new Date().toISOString()
    // The agent is noted before the doubt is cleared. In the other order, a back end that ended in
    // between would leave a row with neither an agent nor a sign that one may run.
    db.setOrbiterAgentIdentity({ ...scopeOf(owned), agent, updatedAt })
    db.setOrbiterRecoveryFields({ ...scopeOf(owned), fields: { agentSpawnUnknown: null }, updatedAt })
    // Read again so that the caller gets the agent and the cleared mark; should the row be gone,
    // the earlier record has to do.
    return db.getOrbiterSession(record.sessionId) ?? record
  }

  async function open(request: OpenOrbiterAgent): Promise<OrbiterAgentBinding> {
    const { sessionId, adapterId, launch } = request
    const observe = (disposition: NativeHookLaunchStatus) => request.onSpawnDisposition?.(disposition)
    if (!launch) {
      const orbiter = await reattach(sessionId)
      try {
        const binding = await bindAgent(context, orbiter, policies.agent, observe)
        // Reported only once the binding stands, so a takeover that fails never counts as
        // attached.
        observe({ status: 'attached' })
        return binding
      } catch (err) {
        // Only lets go here: the agent was running before this call, unlike the one started
        // further down, which is stopped.
        await orbiter.detach()
        throw err
      }
    }
    await makeRoom(sessionId)
    // The launch is passed on separately because here it is known to be set. The rest carries the
    // caller's callbacks to the launcher, which reports on the start through them.
    const { launch: _, ...rest } = request
    const orbiter = await launcher.launch({ ...rest, launch, adapterId, id: sessionId, ownerKind: 'agent' })
    try {
      return await bindAgent(context, orbiter, policies.agent, observe)
    } catch (err) {
      // An agent that nobody can talk to must not run on.
      await orbiter.stop().then(
        () => observe({ status: 'stopped' }),
        () => observe({ status: 'unresolved' }),
      )
      await orbiter.detach()
      throw err
    }
  }

  /** Whether the owner of a lease lives whose pid belongs to another PID namespace. */
  async function foreignOwnerLiveness(lease: RuntimeLease): Promise<Liveness> {
    // The ledger of another installation can't be read here, so nothing can be said about its
    // leases.
    if (lease.installId !== installId) return 'unknown'
    if (lease.holder === 'backend') {
      // A back end's lease is alive only if it names this very process. When the own identity
      // can't be read, the answer stays open.
      const self = await readOwnIdentity(probe)
      return self ? (isSame(self, lease.owner) ? 'alive' : 'dead') : 'unknown'
    }
    const record = db.getOrbiterSession(lease.sessionId)
    // A lease of generation `a` is dead once the row says `b`, and so is one whose row is gone,
    // since `undefined` matches no generation.
    if (record?.incarnationId !== lease.generation || isStopped(record)) return 'dead'
    // Here the row and the lease agree on the incarnation but not on the process, or the row isn't
    // foreign at all. That proves no death, and a wrong `dead` could cost a living Orbiter its
    // files.
    if (!isSame(record.orbiter, lease.owner) || !isForeignIncarnation(record)) return 'unknown'
    return orbiterLiveness(context, record)
  }

  return {
    installId,
    open,
    async openTerminal({ terminalId, launch, ...rest }) {
      if (!launch) {
        const orbiter = await reattach(terminalId)
        // When the runtime files can't be read, the claim is given up again before the error goes
        // on; otherwise the shell would stay owned with nobody holding it.
        await readRuntimeTrees(context, orbiter, policies.terminal).catch(async (err: unknown) => {
          await orbiter.detach()
          throw err
        })
        return orbiter
      }
      // Scrubbing comes before making room, so a launch that is refused leaves the last
      // incarnation of this shell untouched.
      const scrubbed = installRoot === undefined ? launch : await scrub(launch, installRoot)
      await makeRoom(terminalId)
      return launcher.launch({ ...rest, launch: scrubbed, id: terminalId, ownerKind: 'terminal' })
    },
    getExisting: (id) => db.getOrbiterSession(id),
    stopExisting,
    retireIfDead,
    requireHostAgentEnded: (record) => requireHostAgentEnded(context, record),
    identityLiveness,
    orbiterLiveness: (record) => orbiterLiveness(context, record),
    isForeignIncarnation,
    // Returns before the scope has ended, so a failure shows up only in the log. Without a host
    // service, or for an agent that has no scope, there is nothing to stop.
    stopHostScopeNoWait({ hostBridge, sessionId }: OrbiterSessionRecord) {
      if (!context.hostScope || !hostBridge || hostBridge.kind === 'unscoped') return
      context.hostScope
        .stopScope(hostBridge, context.timing.operationMs)
        .catch((err: unknown) => logger.warn('orbiter: stopping a host agent failed', { err, sessionId }))
    },
    removeStoppedArtifacts: removeArtifacts,
    // Goes through every root that the provider may have published to, not just the preferred one.
    // The minimum age is passed on only when it was set, and 0 counts as set.
    collectGarbage: () =>
      collectGarbage({
        runtimeRoots: [runtimeRoot, ...alternativeRoots],
        db,
        sweep: {
          installId,
          sockets,
          protectedPaths: launcher.protectedPaths,
          ...(options.staleSessionMinAgeMs !== undefined && { minAgeMs: options.staleSessionMinAgeMs }),
        },
        logger,
        identityLiveness,
        foreignOwnerLiveness,
      }),
    // With the first process of a container all others end.
    survivalSupport: { survivesBackend: process.pid !== 1 },
    disposeTerminalPool: () => launcher.pool.dispose(),
    async checkRuntime(reportError) {
      const result = await provider.check(reportError)
      // A failed check is returned as it is and leaves the pool empty, so no idle Orbiter is
      // started from a runtime that didn't prove itself.
      if (!result.ok) return result
      // Of all that can tell processes apart there, the Orbiter is by far the fastest.
      if (process.platform === 'win32') probe.identityCommand = (await provider.stage()).orbiterCommand
      // Comes after the probe has its command, so that the processes of the pool are already
      // checked with it.
      launcher.pool.refill()
      return result
    },
  }
}

/**
 * A pid can be given to another program later, so the start identity has to match too.
 */
const isSame = (a: RuntimeLease['owner'], b: RuntimeLease['owner']) =>
  a.pid === b.pid && a.startIdentity === b.startIdentity

async function scrub(launch: OrbiterLaunch, installRoot: string): Promise<OrbiterLaunch> {
  const { command, args, env, freeTextArgs = [] } = launch
  // The command takes position 0 of the joined list, which moves each argument up by one: free
  // text at 2 in `args` is at 3 in `argv`.
  const freeTextArgv = freeTextArgs.map((position) => position + 1)
  const scrubbed = await scrubShellLaunch({ argv: [command, ...args], env, freeTextArgv }, installRoot)
  // Only the environment is replaced. A command that points into the installation folder makes the
  // scrubbing throw, so the launch isn't quietly rewritten.
  return { ...launch, env: scrubbed.env }
}
