/*
 * Runs the installers and upgrade commands of agents and reports their course as events. A request
 * first passes a per-agent check, which joins an equal request or refuses a different one, and
 * then waits for a lock shared by all agents. Once the command has ended, the programs are looked
 * up again, because an exit code of 0 alone does not prove that the agent is there. Work cut off
 * by a shutdown is noted in the database, to be begun again by `resumeMutations`.
 */
import { randomUUID } from 'node:crypto'
import type { MutationResult } from '#common/agents/installs.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import {
  requireAdapter,
  type AgentAdapter,
  type AgentAdapterId,
  type Environment,
  type GetAdapterMap,
} from '#backend/agents/adapters/agent-adapter.ts'
import type { InstallMethod } from '#backend/agents/adapters/members/install.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { BegunWorkStore } from '#backend/storage/tables/begun-work.ts'
import { scriptStart } from '../discovery/agent-program.ts'
import type { AgentPrograms } from '../discovery/program-lookup.ts'
import type { AdapterUpdates } from './adapter-updates.ts'
import { AdapterMutationCancelledError, AdapterMutationLock, type MutationHolder } from './mutation-lock.ts'
import { findReportedError, installTimeoutMs, runInstaller, runInstallMethod } from './run-installer.ts'

/** Installs and upgrades of agent programs. Each announces its start, its output and its end. */
export interface AdapterMutations {
  /**
   * Resolves even if the installer exits with an error or is cancelled, so callers must look at
   * `exitCode` and `stopped`. It rejects for an unknown method, a conflicting request or a program
   * that is missing afterwards.
   */
  installAdapter: (adapterId: AgentAdapterId, methodId: string) => Promise<MutationResult>
  upgradeAdapter: (adapterId: AgentAdapterId) => Promise<MutationResult>
  /**
   * Cancels what is done to the agent, and resolves when the installer has gone. False when nothing of the agent runs
   * or waits.
   */
  cancelAdapterMutation: (adapterId: AgentAdapterId) => Promise<boolean>
  /** Cancels all installs and upgrades before the back end ends. The next one begins them again. */
  cancelAllMutations: () => Promise<unknown>
  /**
   * Returns without waiting for the work it starts; failures are logged.
   */
  resumeMutations: () => void
  /**
   * False during an upgrade, which has no method id.
   */
  isInstalling: (adapterId: AgentAdapterId) => boolean
}

export interface AdapterMutationsOptions {
  getAdapterMap: GetAdapterMap
  programs: AgentPrograms
  updates: AdapterUpdates
  db: Pick<AppDatabase, 'setSetting' | keyof BegunWorkStore>
  events: BackendEventEmitter
  logger: ScopedLogger
  /**
   * Called anew for each run, so a search path that has changed since is taken up.
   */
  envOf: () => Environment
  /** Forgets what was known of the programs, and looks for them anew. */
  rediscover: () => Promise<unknown>
  /** Tells pages which agents are being installed. */
  announceAdapters: () => Promise<unknown>
}

class InstallerReportedError extends CodedError {
  constructor(adapterName: string, reported: string, outputTail: string) {
    super('installer_reported_error', `The installer of ${adapterName} reported: ${reported}`, { data: { outputTail } })
  }
}

class InstalledBinaryMissingError extends CodedError {
  constructor(adapterName: string, outputTail: string) {
    const message = `The installer has finished, but ${adapterName} was not found. Choose its program in Settings > Agents.`
    super('installed_binary_missing', message, { data: { outputTail } })
  }
}

/** What is stored of an install that has begun; without a method, it is an upgrade. */
interface BegunMutation {
  adapterId: AgentAdapterId
  methodId?: string
}

/**
 * How long to wait after an install on Windows: the installer may return before the system knows its new search path.
 */
const windowsSettleMs = 1000

export function createAdapterMutations(options: AdapterMutationsOptions): AdapterMutations {
  const { getAdapterMap, programs, updates, db, events, logger, envOf, rediscover, announceAdapters } = options
  // One lock serves all agents, so installs of two different agents take turns.
  const lock = new AdapterMutationLock()
  // An entry exists from the request until its end, including the time spent waiting for the lock.
  // That is what lets a waiting request be joined or cancelled.
  const running = new Map<
    AgentAdapterId,
    { methodId?: string; cancel: AbortController; result: Promise<MutationResult> }
  >()
  const outputOf = (adapterId: string) => (chunk: string) =>
    void events.emit('agent-install-output', { adapterId, chunk })

  /** Runs one install or upgrade of an agent at a time. The same request again joins the one that is under way. */
  function oneAtATime(
    adapter: AgentAdapter,
    methodId: string | undefined,
    run: (signal: AbortSignal) => Promise<MutationResult>,
  ) {
    const current = running.get(adapter.id)
    if (current) {
      // An upgrade has an undefined `methodId`. Two requests for `npm` thus share one promise,
      // while `npm` during an upgrade, or during an install by another method, is a conflict.
      if (current.methodId === methodId) return current.result
      throw new CodedError('mutation_running', `${adapter.name} is being installed or upgraded already.`, {
        kind: 'conflict',
      })
    }
    const cancel = new AbortController()
    // The `finally` callback runs at the earliest after this function has returned, so the entry
    // set below cannot outlive a run that ends at once. The stored promise includes this step:
    // whoever awaits it finds the entry gone.
    const result = run(cancel.signal).finally(() => {
      running.delete(adapter.id)
      void announceAdapters()
    })
    running.set(adapter.id, { methodId, cancel, result })
    void announceAdapters()
    return result
  }

  async function underLock(holder: MutationHolder, signal: AbortSignal, run: () => Promise<MutationResult>) {
    const onWait = ({ operation, adapterId }: MutationHolder) => {
      const name = getAdapterMap().get(adapterId)?.name ?? adapterId
      outputOf(holder.adapterId)(`[orvane] Waiting for the ${operation} of ${name} to finish.\n`)
    }
    // Being cancelled while waiting is an ordinary outcome and becomes a result; any other failure
    // to get the lock is passed on.
    const release = await lock.acquire(holder, { signal, onWait }).catch((err: unknown) => {
      if (!(err instanceof AdapterMutationCancelledError)) throw err
    })
    if (!release) return { exitCode: 1, stopped: 'cancelled' } as const
    try {
      await programs.ready()
      const { exitCode, stopped } = await run()
      // Only these two fields go to the caller; the output tail stays behind.
      return { exitCode, ...(stopped && { stopped }) }
    } finally {
      // Released after a throw as well, or the mutations of all agents would wait from then on.
      release()
    }
  }

  async function install(adapter: AgentAdapter, method: InstallMethod, signal: AbortSignal): Promise<MutationResult> {
    const { id: adapterId, name } = adapter
    const run = await runInstallMethod(method, {
      adapterId,
      env: envOf(),
      logger,
      signal,
      onOutput: outputOf(adapterId),
    })
    // A failed or stopped installer ends here, with no new search and no change to the stored
    // method.
    if (run.exitCode !== 0) return run
    if (process.platform === 'win32') await sleep(windowsSettleMs)
    await rediscover()
    // A desktop application's copy was there before, and so was a program that the user chose.
    if (!programs.isInstalled(adapter) || !programs.find(adapter.pathBinaryName ?? adapter.command)) {
      const { outputTail } = run
      logger.warn('adapter-install-binary-missing', { adapterId, methodId: method.id, outputTail })
      const reported = findReportedError(outputTail)
      throw reported
        ? new InstallerReportedError(name, reported, outputTail)
        : new InstalledBinaryMissingError(name, outputTail)
    }
    // Stored only once the program has been found, so the setting names a method that worked. The
    // value is JSON: `npm` is stored with its quotes.
    db.setSetting(agentSettingKey(adapterId, 'installMethod'), JSON.stringify(method.id))
    // A fresh install settles an earlier failed upgrade, so its notice must not remain.
    updates.upgradeStateOf(adapterId).failed = null
    await updates.announce()
    return run
  }

  async function upgrade(adapter: AgentAdapter, signal: AbortSignal): Promise<MutationResult> {
    const { id: adapterId } = adapter
    const before = await updates.findInstalled(adapter)
    // Only its launcher tells a native program which package manager it came from.
    const program = before && programs.resolve({ ...adapter, nativeBinary: undefined })
    // Refuses an agent whose program is not found, has no launcher to resolve, or is an
    // application's own copy.
    if (!before || !program || before.isApplicationCopy)
      throw invalidRequest(`${adapter.name} cannot be upgraded by Orvane.`)
    // An adapter without `prepareUpgrade` has no plan, and its fixed `updateArgs` are used.
    const plan = await adapter.prepareUpgrade?.({ ...updates.lookupFor(adapterId, signal), path: before.path })
    const how = { adapterId, env: { ...envOf(), ...program.env }, logger, signal, onOutput: outputOf(adapterId) }
    const shell = process.platform === 'win32' ? 'cmd' : 'sh'
    // A planned command goes through the shell. Otherwise the agent's own program is run with the
    // plan's arguments or `updateArgs`, which are certain to exist because `upgradeAdapter` turns
    // away adapters without them.
    const run = await (plan?.command
      ? runInstallMethod({ id: 'upgrade', shell, command: plan.command }, how)
      : runInstaller({ ...scriptStart(program.path, plan?.args ?? adapter.updateArgs!), env: how.env }, how))
    // Half an upgrade changes the program too.
    await rediscover()
    if (run.exitCode !== 0) return run
    // A rejection here makes the upgrade fail although its command exited with 0.
    await plan?.verify?.()
    const after = await updates.findInstalled(adapter)
    if (!after) throw new InstalledBinaryMissingError(adapter.name, run.outputTail)
    // An upgrade can succeed and change nothing. If the version is 1.2.0 before and after while
    // 1.3.0 is the latest, `heldBackAt` becomes 1.3.0; had it moved to 1.3.0, the field would be
    // null.
    updates.upgradeStateOf(adapterId).last = {
      path: after.path,
      version: after.version,
      heldBackAt: after.version === before.version ? updates.latestOf(adapterId) : null,
      recentUpgrade: { fromVersion: before.version, toVersion: after.version, at: Date.now() },
    }
    return run
  }

  async function cancelAdapterMutation(adapterId: AgentAdapterId): Promise<boolean> {
    const current = running.get(adapterId)
    current?.cancel.abort()
    // `allSettled` keeps the failure of the cancelled run from reaching the canceller, and accepts
    // undefined when nothing is running.
    await Promise.allSettled([current?.result])
    return current !== undefined
  }

  const mutations: AdapterMutations = {
    async installAdapter(adapterId, methodId) {
      const adapter = requireAdapter(getAdapterMap(), adapterId)
      // The start event is emitted inside the callback, so a request that joins a running one does
      // not announce a second start.
      return oneAtATime(adapter, methodId, async (signal) => {
        events.emit('agent-install-started', { adapterId, methodId })
        try {
          // Looked up inside the `try`, so that an unknown method also produces the failed event
          // that follows a start.
          const method = findInstallMethod(adapter, methodId)
          const result = await underLock({ operation: 'install', adapterId }, signal, () =>
            install(adapter, method, signal),
          )
          if (result.exitCode === 0) events.emit('agent-install-complete', { adapterId, methodId, exitCode: 0 })
          else events.emit('agent-install-failed', { adapterId, methodId, ...failureOf('Install', result) })
          return result
        } catch (err) {
          events.emit('agent-install-failed', { adapterId, methodId, message: errorMessage(err) })
          throw err
        }
      })
    },

    async upgradeAdapter(adapterId) {
      const adapter = requireAdapter(getAdapterMap(), adapterId)
      // Checked before the run begins, so a refusal here emits no events.
      if (!adapter.updateArgs) throw invalidRequest(`${adapter.name} cannot be upgraded by Orvane.`)
      return oneAtATime(adapter, undefined, async (signal) => {
        const state = updates.upgradeStateOf(adapterId)
        // A function, so that the latest version is read when the failure happens and not when the
        // upgrade starts.
        const failure = () => ({ latestVersion: updates.latestOf(adapterId) })
        state.isUpgrading = true
        events.emit('agent-upgrade-started', { adapterId })
        try {
          await updates.announce()
          const result = await underLock({ operation: 'upgrade', adapterId }, signal, () => upgrade(adapter, signal))
          // A cancelled upgrade leaves the earlier verdict as it was, whereas a timeout counts as
          // a failure.
          if (result.stopped !== 'cancelled') state.failed = result.exitCode === 0 ? null : failure()
          if (result.exitCode === 0) events.emit('agent-upgrade-complete', { adapterId, exitCode: 0 })
          else events.emit('agent-upgrade-failed', { adapterId, ...failureOf('Upgrade', result) })
          return result
        } catch (err) {
          state.failed = failure()
          events.emit('agent-upgrade-failed', { adapterId, message: errorMessage(err) })
          throw err instanceof CodedError ? err : new CodedError('upgrade_failed', errorMessage(err), { cause: err })
        } finally {
          // Must be reset before the announcement, which would otherwise still show the upgrade as
          // running.
          state.isUpgrading = false
          await updates.announce()
        }
      })
    },

    cancelAdapterMutation,
    cancelAllMutations() {
      for (const [adapterId, { methodId, cancel }] of running) {
        // What has already been cancelled, for instance by the user, is not noted and so does not
        // start again later.
        if (cancel.signal.aborted) continue
        // All notes are written before the first abort below, while the entries are still in
        // `running`.
        db.noteBegunWork('agent-install', randomUUID(), { adapterId, methodId } satisfies BegunMutation)
      }
      return Promise.all([...running.keys()].map(cancelAdapterMutation))
    },
    resumeMutations() {
      for (const { id, details } of db.listBegunWork<BegunMutation>('agent-install')) {
        // The note is removed before the work restarts, so an install that keeps failing is not
        // repeated at each start. If it is cut off again, it gets a new note.
        db.endBegunWork(id)
        const { adapterId, methodId } = details
        const run = methodId ? mutations.installAdapter(adapterId, methodId) : mutations.upgradeAdapter(adapterId)
        // Each run has its own handler, so an agent that no longer exists does not keep the others
        // from resuming.
        run.catch((err: unknown) => logger.warn('an install that was cut off has failed', { adapterId, err }))
      }
    },
    isInstalling: (adapterId) => running.get(adapterId)?.methodId !== undefined,
  }
  return mutations
}

function findInstallMethod({ id, installers }: AgentAdapter, methodId: string): InstallMethod {
  if (!installers) throw invalidRequest(`Adapter '${id}' has no installers configured`)
  // A platform without a list of installers gives the same error as an unknown id.
  const method = installers[process.platform]?.find((one) => one.id === methodId)
  if (!method) throw invalidRequest(`Unknown install method '${methodId}' for '${id}' on ${process.platform}`)
  return method
}

/**
 * The cancelled case has to come first, since any other `stopped` value is worded as a timeout. A
 * limit of 600,000 ms would read as 10 minutes.
 */
function failureOf(operation: 'Install' | 'Upgrade', { exitCode, stopped }: MutationResult) {
  if (stopped === 'cancelled') return { message: `${operation} cancelled`, cancelled: true as const }
  if (stopped) return { message: `${operation} timed out after ${installTimeoutMs / 60_000} minutes` }
  return { message: `${operation} command exited with code ${exitCode}` }
}
