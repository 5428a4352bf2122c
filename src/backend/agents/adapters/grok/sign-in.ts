import { spawn } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { recordsOf, textOf } from '#common/json/read.ts'
import { runAgentProgram, scriptStart } from '#backend/agents/launch/discovery/agent-program.ts'
import type { Environment } from '../agent-adapter.ts'
import type { SignInMembers } from '../members/sign-in.ts'
import type { FindProgram } from '../shared/ask-program.ts'
import { SignInUnknownError } from '../shared/sign-in-unknown.ts'
import { readRecordFile } from '../shared/stored-files.ts'
import { readTomlFile } from '../shared/toml/file.ts'
import { configPath, grokHome } from './home.ts'

const probeTimeoutMs = 30_000
const logoutTimeoutMs = 10_000

const loginPath = (env: Environment) => join(grokHome(env), 'auth.json')

/** The stored logins: the file holds one for each issuer. */
const readLogins = async (env: Environment) => recordsOf(Object.values((await readRecordFile(loginPath(env))) ?? {}))

/**
 * The output and errors of a program as one text, in the order of their arrival. Empty when it doesn't start, or
 * doesn't end.
 */
export function probeProgram(
  path: string,
  args: string[],
  env: Environment,
  timeoutMs = probeTimeoutMs,
): Promise<string> {
  return new Promise<string>((resolve) => {
    const start = scriptStart(path, args)
    const child = spawn(start.command, start.args, { env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
    let output = ''
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding('utf8').on('data', (text: string) => (output += text))
    const end = (answer: string) => {
      clearTimeout(timer)
      resolve(answer)
    }
    const timer = setTimeout(() => {
      child.kill('SIGKILL')
      end('')
    }, timeoutMs).unref()
    child.on('error', () => end('')).on('close', () => end(output))
  }).catch(() => '')
}

/** Whether models of the person's own may be set up. Such a model brings its own key, so it needs no login. */
function mayHaveOwnModels(env: Environment): boolean {
  try {
    return readTomlFile(configPath(env)).some(({ path }) => path[0] === 'model')
  } catch {
    return true
  }
}

export function signInMembers(findProgram: FindProgram): SignInMembers {
  const hasLogin = async (env: Environment) => (await readLogins(env)).length > 0

  async function signInState(env: Environment): Promise<boolean | 'unknown'> {
    if (env.XAI_API_KEY || (await hasLogin(env))) return true
    const program = findProgram()
    const output = program ? await probeProgram(program.path, ['models'], { ...env, ...program.env }) : ''
    if (!output) throw new SignInUnknownError('Grok did not say whether it is signed in.')
    if (output.includes('not authenticated')) return mayHaveOwnModels(env) && 'unknown'
    return output.includes('Available models') || 'unknown'
  }

  return {
    // A launch is refused only when the program is sure that it is signed out.
    checkAuthenticated: async (env) => (await signInState(env)) !== false,
    isAuthenticated: async (env) => (await signInState(env)) === true,
    checkSignInLanded: async (env) => (await signInState(env)) === true,
    verifyTerminalLogin: hasLogin,
    async readIdentity(env) {
      const label = (await readLogins(env)).map(({ email }) => textOf(email)).find(Boolean)
      return label ? { label } : null
    },
    filterAuthMethods: () => [
      { id: 'grok.com', name: 'Sign in with Grok', type: 'terminal', args: ['login'] },
      {
        id: 'grok-device',
        name: 'Sign in with a code',
        description: 'For a browser on another computer.',
        type: 'terminal',
        args: ['login', '--device-auth'],
      },
      { id: 'xai.api_key', name: 'API key', type: 'env_var', vars: [{ name: 'XAI_API_KEY', label: 'API key' }] },
    ],
    describeAuthMethod: ({ id }) => (id === 'grok.com' ? { bindings: ['local'] } : null),
    async logout(env, programPath) {
      try {
        const path = programPath()
        if (path) await runAgentProgram(path, ['logout'], { timeoutMs: logoutTimeoutMs, env })
      } catch {
        // The login goes all the same.
      }
      await rm(loginPath(env), { force: true }).catch(() => {})
    },
  }
}
