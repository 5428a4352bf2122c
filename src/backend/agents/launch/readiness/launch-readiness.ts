import type { ClosedSecrets, LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { goneAccount, type ChosenAccount } from '../accounts/account-scopes.ts'
import type { ShellEnvironment } from '../discovery/login-shell.ts'
import type { SignInFact } from '../sign-ins.ts'
import { describeClosed } from './stored-secrets.ts'

/**
 * All that is known of one launch before it begins. Each fact says by itself that it isn't known yet, or can't be told now,
 * so that nobody takes that for "none": a person's code goes to the agent, account and address that they chose, or nowhere.
 */
export interface LaunchReadiness {
  account: ChosenAccount
  /** What the person's login shell exports. */
  environment: ShellEnvironment
  /** The keys, addresses and variables that were entered for the agent. */
  secrets: { is: 'open' } | ClosedSecrets
  program: { is: 'found'; path: string } | { is: 'missing' } | { is: 'pending'; reason: string }
  /** `unasked`: another obstacle is known already, or the caller doesn't want to know. */
  signIn: SignInFact | { is: 'unasked' }
}

/**
 * Whether an agent may start. `wait`: the obstacles may go by themselves, so the launch waits, and the person is told
 * for what.
 */
export type LaunchVerdict =
  | { is: 'ready' }
  | { is: 'wait' | 'refuse'; obstacles: [LaunchObstacle, ...LaunchObstacle[]] }

/**
 * Judges a launch: one verdict for everything, so that the person is asked once. A start that nobody watches also waits
 * for things that a person at the screen would see and mend by themselves.
 */
export function judgeLaunch(
  { account, environment, secrets, program, signIn }: LaunchReadiness,
  { name }: Pick<AgentAdapter, 'name'>,
  { isWatched }: { isWatched: boolean },
): LaunchVerdict {
  const refused: LaunchObstacle[] = []
  const awaited: LaunchObstacle[] = []
  const add = (list: LaunchObstacle[], fact: LaunchObstacle['fact'], reason: string) => void list.push({ fact, reason })

  if (account.is === 'gone') refused.push(goneAccount)
  if (environment.is === 'pending') {
    awaited.push({ fact: 'environment', reason: 'Your login shell is still starting.', isUnderWay: true })
  }
  if (environment.is === 'failed')
    add(awaited, 'environment', `Your login shell told no variables: ${environment.reason}`)
  if (secrets.is !== 'open') add(secrets.is === 'lost' ? refused : awaited, 'secrets', describeClosed(secrets, name))
  const isProgramKnown = environment.is === 'told' || environment.is === 'waived'
  // Where the shell hasn't said where programs are, one question is enough.
  if (program.is === 'pending' && isProgramKnown) add(awaited, 'program', program.reason)
  if (program.is === 'missing' && isProgramKnown) {
    add(isWatched ? refused : awaited, 'program', `The program of ${name} is not on this computer.`)
  }
  if (signIn.is === 'no') add(refused, 'signIn', signIn.refusal.message)
  if (signIn.is === 'unknown' && !isWatched) add(awaited, 'signIn', signIn.reason)

  const [first, ...others] = refused.length > 0 ? refused : awaited
  if (!first) return { is: 'ready' }
  return { is: refused.length > 0 ? 'refuse' : 'wait', obstacles: [first, ...others] }
}
