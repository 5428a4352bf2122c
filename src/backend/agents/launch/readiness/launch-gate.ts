import { setTimeout as sleep } from 'node:timers/promises'
import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AccountScopes } from '../accounts/account-scopes.ts'
import type { AgentAuthEnvStore } from '../auth-environment.ts'
import type { CustomAgentServerStore } from '../custom-agent-store.ts'
import type { LoginShell } from '../discovery/login-shell.ts'
import type { AgentPrograms } from '../discovery/program-lookup.ts'
import { AgentNotInstalledError, LaunchNotReadyError } from '../launch-errors.ts'
import type { SettingsCipher } from '../settings-cipher.ts'
import type { AgentSignIns } from '../sign-ins.ts'
import { judgeLaunch, type LaunchReadiness, type LaunchVerdict } from './launch-readiness.ts'

/** Every agent passes here before it starts, whoever asks for it. */
export interface LaunchGate {
  /** Whether an agent may start that nobody watches. Waits for nothing, and asks the person nothing. */
  judgeUnwatched(adapter: AgentAdapter, accountId: string | null): Promise<LaunchVerdict>
  /**
   * Waits until the agent may start, and answers it as it is set up by then. Fails when it can't start. `onWait` hears
   * what the launch waits for, whenever that changes, but not when the wait is over. A missing sign-in or program is
   * left to the start itself, which explains it best.
   */
  admit(adapter: AgentAdapter, accountId: string | null, wait: LaunchWait): Promise<AgentAdapter>
  /** Like `admit`, but for a start that only finds something out: fails where it would have to wait. */
  assertReady(adapter: AgentAdapter, accountId: string | null): void
  /** Looks at everything again. The person has seen to something, or wants their keyring to ask them again. */
  tryAgain(): Promise<void>
  /** Lets agents start without what the person's login shell exports. */
  goOnWithoutEnvironment(): void
  /** Calls the listener when something has changed that launches may wait for. */
  onChange(listener: () => void): () => void
  noteChange(): void
}

export interface LaunchWait {
  signal: AbortSignal
  onWait: (obstacles: readonly LaunchObstacle[]) => void
}

export interface LaunchGateOptions {
  loginShell: LoginShell
  programs: AgentPrograms
  authEnv: Pick<AgentAuthEnvStore, 'get'>
  customAgents: Pick<CustomAgentServerStore, 'reopen'>
  cipher: Pick<SettingsCipher, 'unlock'>
  scopes: AccountScopes
  signIns: Pick<AgentSignIns, 'checkSignIn'>
  isInstalling: (adapterId: string) => boolean
  /** The agent as it is set up now: what is stored for it may have been decrypted since. */
  findAdapter: (adapterId: string) => AgentAdapter | undefined
  now?: () => number
}

/** How often a launch that waits looks again: nobody tells when a program is back or a keyring is unlocked. */
const recheckMs = 1000
/** How long after a program was last there it may be only replaced: an upgrade takes it away for a while. */
const replacementMs = 60_000
/**
 * After what time a failed shell is asked again: start-up files may have been mended, or a network drive be there by
 * now.
 */
const shellRetryMs = 60_000

export function createLaunchGate({
  loginShell,
  programs,
  authEnv,
  customAgents,
  cipher,
  scopes,
  signIns,
  isInstalling,
  findAdapter,
  now = Date.now,
}: LaunchGateOptions): LaunchGate {
  const listeners = new Set<() => void>()
  const noteChange = () => listeners.forEach((listener) => listener())
  let shellAskedAt = now()
  let asking: Promise<void> | undefined

  function readProgram(adapter: AgentAdapter): LaunchReadiness['program'] {
    if (isInstalling(adapter.id)) return { is: 'pending', reason: `${adapter.name} is being installed.` }
    const path = findProgram(adapter)
    if (path !== undefined) return { is: 'found', path }
    if (loginShell.environment().is === 'pending')
      return { is: 'pending', reason: 'Your login shell is still starting.' }
    const isReplaced = now() - programs.lastFoundAt(adapter) < replacementMs
    const reason = `The program of ${adapter.name} has just gone, as during an upgrade.`
    return isReplaced ? { is: 'pending', reason } : { is: 'missing' }
  }
  function findProgram(adapter: AgentAdapter): string | undefined {
    try {
      const found = programs.resolve(adapter)
      // With a search path of its own, only the start itself finds the program.
      return found?.path ?? (adapter.env?.PATH === undefined ? undefined : adapter.command)
    } catch (err) {
      if (err instanceof AgentNotInstalledError) return undefined
      throw err
    }
  }

  function readSecrets(adapter: AgentAdapter, accountId: string | null): LaunchReadiness['secrets'] {
    const { closedEnv } = findAdapter(adapter.id) ?? adapter
    if (closedEnv) return closedEnv
    const stored = authEnv.get(adapter.id, scopes.scope(adapter.id, accountId))
    return stored.is === 'open' ? { is: 'open' } : stored
  }
  function readNow(adapter: AgentAdapter, accountId: string | null): LaunchReadiness {
    // Whoever is first has the shell run.
    if (loginShell.environment().is === 'pending') void loginShell.captureLoginShellPath()
    return {
      account: scopes.choose(adapter.id, accountId),
      environment: loginShell.environment(),
      secrets: readSecrets(adapter, accountId),
      program: readProgram(adapter),
      signIn: { is: 'unasked' },
    }
  }

  async function unlock(mayAsk: boolean): Promise<void> {
    if (!(await cipher.unlock({ mayAsk }))) return
    customAgents.reopen()
    noteChange()
  }
  /** Asks the person to unlock their keyring, once however many launches need it. */
  const askToUnlock = () => (asking ??= unlock(true).finally(() => (asking = undefined)))

  /**
   * Reads everything that a launch depends on. A launch that waits for a locked keyring or a failed shell is the one
   * that tries them again.
   */
  async function read(adapter: AgentAdapter, accountId: string | null): Promise<LaunchReadiness> {
    const readiness = readNow(adapter, accountId)
    if (readiness.environment.is === 'failed' && now() - shellAskedAt > shellRetryMs) {
      shellAskedAt = now()
      void loginShell.captureLoginShellPath({ again: true })
    }
    if (readiness.secrets.is !== 'locked') return readiness
    await unlock(false)
    return readNow(adapter, accountId)
  }

  return {
    async judgeUnwatched(adapter, accountId) {
      const readiness = await read(adapter, accountId)
      const verdict = judgeLaunch(readiness, adapter, { isWatched: false })
      if (verdict.is !== 'ready') return verdict
      const signIn = await signIns.checkSignIn(adapter, accountId)
      return judgeLaunch({ ...readiness, signIn }, adapter, { isWatched: false })
    },

    async admit(adapter, accountId, { signal, onWait }) {
      let told = ''
      try {
        for (let mayAsk = true; ; mayAsk = false) {
          let readiness = await read(adapter, accountId)
          if (mayAsk && readiness.secrets.is === 'locked') {
            // The question may stay open for hours, or be one that nobody sees. Meanwhile the launch says what it waits for.
            await Promise.race([askToUnlock(), nextLook(signal)])
            readiness = readNow(adapter, accountId)
          }
          const verdict = judgeLaunch(withoutMissing(readiness), adapter, { isWatched: true })
          signal.throwIfAborted()
          // An agent of the person's own got its variables when the keyring was unlocked.
          if (verdict.is === 'ready') return (adapter.closedEnv && findAdapter(adapter.id)) ?? adapter
          if (verdict.is === 'refuse') throw new LaunchNotReadyError(verdict.obstacles)
          const text = JSON.stringify(verdict.obstacles)
          if (text !== told) onWait(verdict.obstacles)
          told = text
          await nextLook(signal)
        }
      } finally {
        if (told !== '') onWait([])
      }
    },

    assertReady(adapter, accountId) {
      const verdict = judgeLaunch(withoutMissing(readNow(adapter, accountId)), adapter, { isWatched: true })
      if (verdict.is !== 'ready') throw new LaunchNotReadyError(verdict.obstacles)
    },

    async tryAgain() {
      if (loginShell.environment().is === 'failed') void loginShell.captureLoginShellPath({ again: true })
      await askToUnlock()
      noteChange()
    },
    goOnWithoutEnvironment: () => loginShell.goOnWithout(),
    onChange(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    noteChange,
  }

  /** Waits until a change is announced, or for a moment. */
  async function nextLook(signal: AbortSignal): Promise<void> {
    const changed = Promise.withResolvers<void>()
    listeners.add(changed.resolve)
    const woken = new AbortController()
    const time = sleep(recheckMs, undefined, { signal: AbortSignal.any([signal, woken.signal]) }).catch(() => {})
    await Promise.race([changed.promise, time])
    woken.abort()
    listeners.delete(changed.resolve)
  }
}

/** Leaves out that the program is missing: the start itself says best which one, and how to get it. */
const withoutMissing = (readiness: LaunchReadiness): LaunchReadiness =>
  readiness.program.is === 'missing' ? { ...readiness, program: { is: 'found', path: '' } } : readiness
