/*
 * Offers the ways to sign in to Claude Code and signs an account out. Logins run the program's
 * `auth login` in a terminal, while the methods from `signInEntries` are filled in as forms. The
 * subscription is listed twice with the same arguments: one entry is bound to local use, the other
 * to remote use with a typed code.
 */
import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import { runAgentProgram } from '#backend/agents/launch/discovery/agent-program.ts'
import type { SignInMembers } from '#backend/agents/adapters/members/sign-in.ts'
import { signOutFailure } from '#backend/agents/adapters/shared/sign-out-failure.ts'
import { readClaudeSignInStatus } from '../program.ts'
import { signInEntries } from './methods.ts'

const logoutTimeoutMs = 15_000
const subscriptionArgs = ['auth', 'login', '--claudeai']
const pastedCodeMethodId = 'claude-remote-login'

/**
 * Offered in place of the bridge's own list, which depends on where the bridge believes that it runs, and needs it to
 * be started.
 */
const logins: AdvertisedAuthMethod[] = [
  { id: 'claude-ai-login', name: 'Claude subscription', type: 'terminal', args: subscriptionArgs },
  { id: pastedCodeMethodId, name: 'Claude subscription', type: 'terminal', args: subscriptionArgs },
  { id: 'console-login', name: 'Anthropic Console', type: 'terminal', args: ['auth', 'login', '--console'] },
]

export const loginMembers: SignInMembers = {
  filterAuthMethods: () => [...logins, ...signInEntries.map(({ method }) => method)],
  describeAuthMethod({ id, type }) {
    // This test must come first: the method's type is `terminal` too, so the line below would
    // describe it without its remote flow.
    if (id === pastedCodeMethodId) return { cancellable: true, bindings: ['remote'], flow: 'remote-code' }
    return type === 'terminal' ? { cancellable: true, ...(id === 'claude-ai-login' && { bindings: ['local'] }) } : null
  },
  signInSpecs: {
    [pastedCodeMethodId]: {
      kind: 'typed-code',
      args: subscriptionArgs,
      invalidCodePattern: /doesn't look like the full code|invalid code/i,
    },
  },
  async logout(env, programPath) {
    const path = programPath()
    // Without a program there is nothing to run, and the sign-out ends without an error.
    if (!path) return
    const run = await runAgentProgram(path, ['auth', 'logout'], { env, timeoutMs: logoutTimeoutMs })
    // The status is asked only after a failed exit. Exit code 1 with `loggedIn: false` counts as
    // done, while `true` or `unknown` throws.
    if (run.exitCode === 0 || (await readClaudeSignInStatus(() => ({ path, env: {} }), env)).loggedIn === false) return
    throw signOutFailure('Claude Code', 'claude auth logout')
  },
}
