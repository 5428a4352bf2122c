/*
 * Signs a person in to and out of Auggie by running its own program, and judges whether that
 * worked. The sign-in command depends on the version class, and its output passes through a filter
 * that holds back all but a few known lines. Afterwards the stored session is tried against the
 * usage service, and only a clear refusal counts as a failed sign-in. Signing out is judged by
 * what is left in the data folder.
 */
import { stripVTControlCharacters } from 'node:util'
import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import type { AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { SignInMembers } from '#backend/agents/adapters/members/sign-in.ts'
import { runAgentProgram } from '#backend/agents/launch/discovery/agent-program.ts'
import { resolveCmdShim } from '#backend/agents/launch/discovery/cmd-shim.ts'
import { signOutFailure } from '#backend/agents/adapters/shared/sign-out-failure.ts'
import { classifyVersion, dataFolderEnv, dataFolderOf, homeArgs, signInOutput } from '../program.ts'
import { parseSession, readSession, readStoredSession } from './session.ts'
import { fetchAuggieUsage } from './usage.ts'

const localLogin = 'augment_login'
const remoteLogin = 'augment_login_remote'
const logoutTimeoutMs = 15_000
const reauthenticationQuestion =
  'Continue with reauthentication? The saved local session will be replaced after success. [y/N]'

const methods: AdvertisedAuthMethod[] = [
  { id: localLogin, name: 'Sign in with Augment', type: 'terminal' },
  {
    id: remoteLogin,
    name: 'Sign in with Augment',
    description: 'Paste the answer that the browser shows',
    type: 'terminal',
  },
  {
    id: 'augment_session',
    name: 'Paste a session',
    description: 'The JSON that `auggie token print` shows',
    type: 'env_var',
    vars: [{ name: 'AUGMENT_SESSION_AUTH', label: 'Session JSON' }],
  },
]

/**
 * Lets only sign-in addresses and messages through to the person. The program echoes pasted JSON, which holds a secret.
 */
export function createSignInOutputFilter(): (chunk: string) => string {
  // The filter keeps its place between chunks, so each sign-in needs a filter of its own.
  let line = ''
  let isDropped = false
  const plain = () => stripVTControlCharacters(line).trim()
  // Gives undefined, which lets the callers below use it as the value for "show nothing".
  const drop = () => void ([line, isDropped] = ['', true])

  // The order matters: a line with a brace may be pasted JSON and is held back even if it also
  // reports success. Of a line with an address just the address is shown, and a failure becomes a
  // fixed text, since the rest of the line could hold anything.
  function shownOf(text: string): string | undefined {
    if (/[{}]/.test(text)) return undefined
    const address = signInOutput.address.exec(text)?.[1]
    return (
      address ??
      (signInOutput.failure.test(text) ? 'Authentication failed' : signInOutput.success.test(text) ? text : undefined)
    )
  }

  function take(char: string): string | undefined {
    if (char === '\n') {
      const shown = isDropped ? undefined : shownOf(plain())
      ;[line, isDropped] = ['', false]
      return shown
    }
    if (isDropped) return undefined
    line += char
    // The question has no line feed: the program waits for its answer.
    if (line.length <= 512 && plain() === reauthenticationQuestion) return drop() ?? 'Replace the saved sign-in? [y/N]'
    // An overlong line is given up until its line feed, so the buffer can't grow without bound.
    return line.length > 16_384 ? drop() : undefined
  }

  return (chunk) =>
    Array.from(chunk, take)
      .flatMap((shown) => (shown === undefined ? [] : `${shown}\r\n`))
      .join('')
}

/** Whether the service takes the stored session. A verdict counts only for the session that is still stored. */
export async function checkStoredSession(
  fetch: AdapterHost['fetch'],
  env: Environment,
): Promise<'absent' | 'inconclusive' | 'accepted' | 'rejected'> {
  const folder = dataFolderOf(env)
  const stored = await readStoredSession(folder)
  if (stored.status !== 'present') return stored.status === 'absent' ? 'absent' : 'inconclusive'
  // With another session in its environment, the program wouldn't use the stored one.
  const given = env.AUGMENT_SESSION_AUTH
  // Tokens are compared rather than texts, so the same session in another layout still matches.
  if (given && parseSession(given)?.accessToken !== parseSession(stored.raw)?.accessToken) return 'inconclusive'
  // Hands over the text that was just read, so the request tests that very session and not a newer
  // file.
  const { result, bearerRefused } = await fetchAuggieUsage(fetch, {
    ...env,
    ...dataFolderEnv(folder),
    AUGMENT_SESSION_AUTH: stored.raw,
  })
  // A network error or a server failure says nothing about the session.
  if (!result.snapshot && !bearerRefused) return 'inconclusive'
  // The program may have replaced the session during the request; then the verdict belongs to the
  // old one.
  const now = await readStoredSession(folder)
  if (now.status !== 'present' || now.identity !== stored.identity || now.raw !== stored.raw) return 'inconclusive'
  return result.snapshot ? 'accepted' : 'rejected'
}

const hasSession = async (env: Environment) => (await readSession(env)) !== undefined

export function signInMembers(readVersion: () => Promise<string | null>, fetch: AdapterHost['fetch']) {
  /** A sign-in has landed unless the service refuses its session; a service that cannot be reached refuses nobody. */
  const hasLanded = async (env: Environment) =>
    (await hasSession(env)) && (await checkStoredSession(fetch, env)) !== 'rejected'

  return {
    // Looser than isAuthenticated: a session file that can't be read or parsed counts here as
    // well.
    checkAuthenticated: async (env) =>
      Boolean(env.AUGMENT_SESSION_AUTH) || (await readStoredSession(dataFolderOf(env))).status !== 'absent',
    isAuthenticated: hasSession,
    checkSignInLanded: hasLanded,
    verifyTerminalLogin: hasLanded,
    // The old session stays when a new sign-in is given up.
    terminalAuthRequiresSuccessMarker: true,
    filterAuthMethods: () => methods,
    createSignInOutputFilter,
    describeAuthMethod({ id, type }) {
      if (type === 'env_var') return null
      return {
        defaultAccountOnly: true,
        successRequiresConfirmation: true,
        ...(type === 'terminal' && { successPattern: { source: signInOutput.success.source } }),
        ...(id === localLogin && { cancellable: true, bindings: ['local'] }),
        ...(id === remoteLogin && { cancellable: true, flow: 'auggie-remote-login', bindings: ['remote'] }),
      }
    },
    async prepareAuthMethod(method) {
      const isRemote = method.id === remoteLogin
      // Methods that run no login command go back unchanged, without a look at the version.
      if (!isRemote && method.id !== localLogin) return method
      const versionClass = classifyVersion(await readVersion(), 'sign-in')
      if (versionClass === 'unknown') {
        throw new Error(
          'This Auggie version has not been verified for sign-in. Select Auggie 0.36, 0.37 or 1.x from 1.2 on, then refresh.',
        )
      }
      // The class is wider than its name: 1.9.0 falls into it too and gets these arguments.
      if (versionClass === '1.2.1')
        return { ...method, args: ['auth', 'login', '--headless', ...(isRemote ? ['--json'] : [])], env: {} }
      // The program asks for a pasted answer only when it believes to be reached over SSH.
      const env: Environment = isRemote ? { SSH_CONNECTION: '127.0.0.1 0 127.0.0.1 22' } : {}
      return { ...method, args: ['login', '--headless'], env }
    },
    async logout(env, programPath) {
      // Without a program there is nothing to run, and the sign-out ends without an error.
      const path = programPath()
      if (!path) return
      const versionClass = classifyVersion(await readVersion(), 'sign-in')
      if (versionClass === 'unknown') throw new Error('Cannot sign out: the selected Auggie version is unverified.')
      const args = [...(versionClass === '1.2.1' ? ['auth'] : []), 'logout', ...homeArgs(env)]
      await runAgentProgram(resolveCmdShim(path) ?? path, args, { env, timeoutMs: logoutTimeoutMs })
      // The file decides: if a session is still present after the command, the person gets an
      // error that names the command to run.
      const { status } = await readStoredSession(dataFolderOf(env))
      if (status === 'present') throw signOutFailure('Auggie', `auggie ${args.join(' ')}`)
    },
  } satisfies SignInMembers
}
