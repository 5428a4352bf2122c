import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { AgentScope, CatalogueGround } from './catalogue-ground.ts'
import { createEffortAnswers, type EffortOutcome } from './effort-answers.ts'
import type { EffortTarget } from './effort-target.ts'
import type { Passenger, RepoCommands } from './repo-commands.ts'
import type { Validity } from './validity.ts'

/** Finds out which reasoning effort an agent applies by itself, with as few processes as can be. */
export interface DefaultEfforts {
  /** Finds out the effort. Resolves when it is known, was asked for, or needs no asking. */
  refresh(scope: AgentScope, repoId: string | null): Promise<void>
  /**
   * The default account's open question for the repository at `cwd`. It goes along with a probe of the agent's
   * commands.
   */
  passengerFor(adapter: AgentAdapter, cwd: string): Passenger | undefined
  /** Asks the questions that had to wait while probing was suspended. */
  resumeWaiting(): void
}

export function createDefaultEfforts(
  ground: CatalogueGround,
  validity: Validity,
  commands: RepoCommands,
): DefaultEfforts {
  const { db, logger, accounts, probes } = ground
  const answers = createEffortAnswers(ground, validity)
  const running = new Map<string, { fingerprint: string; done: Promise<void> }>()
  const waiting = new Map<string, EffortTarget>()

  const defaultScope = (adapter: AgentAdapter) => ({ adapter, account: accounts.effectiveAccount(adapter.id, null) })
  const refreshAgain = (target: EffortTarget) =>
    refresh(target, target.repoId).catch((err: unknown) => {
      logger.warn('default effort re-check failed', { adapterId: target.adapter.id, err })
    })

  /**
   * Makes a passenger of a question. From here on, the target counts as being probed, until the passenger has asked or
   * left.
   */
  function board(target: EffortTarget): Passenger {
    const { promise: outcome, resolve: settle } = Promise.withResolvers<EffortOutcome>()
    const done = outcome.then(async (reached) => {
      running.delete(target.id)
      if (reached === 'login-changed') await refreshAgain(target)
    })
    running.set(target.id, { fingerprint: target.fingerprint, done })
    return {
      ask: async (session) => settle(await answers.ask(session, target)),
      leave(err) {
        logger.warn('default effort probe failed', { adapterId: target.adapter.id, err })
        answers.markFailed(target)
        settle('settled')
      },
    }
  }

  async function refresh(scope: AgentScope, repoId: string | null): Promise<void> {
    if (db.isClosed() || validity.isAccountGone(scope)) return
    const target = answers.targetOf(scope, repoId)
    if (!target) return
    const { adapter, account, cwd } = target
    const earlier = running.get(target.id)
    if (earlier)
      return earlier.fingerprint === target.fingerprint ? earlier.done : earlier.done.then(() => refresh(scope, repoId))
    if (!answers.isDue(target)) return
    if (ground.isProbingSuspended()) return void waiting.set(target.id, target)
    if (validity.stampOf(adapter).path === null || validity.isProbingBlocked(adapter)) return
    if (repoId !== null && !(await ground.mayRunCodeOf(cwd))) return
    if (running.has(target.id)) return running.get(target.id)!.done

    const ridesAlong = repoId !== null && account === defaultScope(adapter).account
    const commandRefresh = ridesAlong ? commands.runningRefresh(adapter, cwd) : undefined
    if (commandRefresh) return commandRefresh.then(() => refresh(scope, repoId))
    if (ridesAlong) await commands.read(adapter, cwd, { force: true }, () => board(target))
    else probeAlone(target, board(target))
    await running.get(target.id)?.done
  }

  function probeAlone({ adapter, account, cwd }: EffortTarget, passenger: Passenger): void {
    probes
      .run({ adapter, accountId: account, cwd, label: 'effort-probe' }, async (session, initialize) => {
        await initialize()
        await passenger.ask(session)
      })
      .catch((err: unknown) => passenger.leave(err))
  }

  return {
    refresh,
    passengerFor(adapter, cwd) {
      const repo =
        adapter.appliedEffortReport && db.getRepos().find(({ path }) => locationKey(path) === locationKey(cwd))
      const target = repo && answers.targetOf(defaultScope(adapter), repo.id)
      return target && !running.has(target.id) && answers.isDue(target) ? board(target) : undefined
    },
    resumeWaiting() {
      const targets = [...waiting.values()]
      waiting.clear()
      for (const target of targets) void refreshAgain(target)
    },
  }
}
