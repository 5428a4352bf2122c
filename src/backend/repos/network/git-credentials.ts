import { constants, readdirSync } from 'node:fs'
import { access, chmod, mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, isAbsolute, join } from 'node:path'
import { declinablePromptStarts, lockedKeyMark, unansweredSignInMark } from '#common/git/askpass.ts'
import type { FetchIntent } from '#common/git/network.ts'
import { shellQuote } from '#common/text/shell-quote.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { noGitPrompts } from '#backend/git/process/environment.ts'
import type { Environment } from '../facade/config-environment.ts'
import { ensureScript } from '../files/ensure-script.ts'

export interface CredentialsEnvironment {
  env: Environment
  /** Whether the person was asked for a password. */
  wasInvoked(): boolean
  dispose(): Promise<void>
}

/** Decides who answers when git or ssh ask for a password, since there is no terminal to ask in. */
export interface GitCredentials {
  /** For one fetch, pull or push. Only the intent `user` can show a prompt. */
  credentialsFor(intent: FetchIntent): Promise<CredentialsEnvironment>
  /** For other commands that may need credentials, such as a commit that is signed with an SSH key. */
  gitCredentialEnvironment(): Promise<Environment>
}

export interface GitCredentialsOptions {
  dataDir: string
  wrapperPath: string
  /** What runs the wrapper. */
  scriptRuntime: () => { command: string; options: string }
  getEnvironment: () => Promise<Environment>
  logger: ScopedLogger
  platform?: NodeJS.Platform
}

const promptTimeLimitMs = 2 * 60_000
const maxPromptsPerFetch = 6

const askpassScript = `#!/bin/sh
NODE_OPTIONS=$ORVANE_ASKPASS_RUNTIME_OPTIONS exec "$ORVANE_ASKPASS_RUNTIME" "$ORVANE_ASKPASS_MAIN" "$@"
`

const noAnswerScript = `#!/bin/sh
# Declines every question. Where ssh would then send an empty password, it is stopped.
[ -z "$SSH_ASKPASS_PROMPT" ] || exit 1
case $1 in 'Enter passphrase'*) echo ${shellQuote(lockedKeyMark)} >&2 ;; esac
case $1 in ${declinablePromptStarts.map((start) => `${shellQuote(start)}*`).join(' | ')}) exit 1 ;; esac
echo ${shellQuote(unansweredSignInMark)} >&2
kill "$PPID"
exit 1
`

/**
 * Left to itself, ssh waits for hours on a connection that died, for instance while the laptop slept, and on a firewall that
 * takes connections for a host that it can't reach. While one begins, a jump server may still ask the person something.
 */
export const watchfulSshOptions = `-o ConnectTimeout=${promptTimeLimitMs / 1000} -o ServerAliveInterval=15 -o ServerAliveCountMax=4`
const watchfulSshScript = `#!/bin/sh
exec ssh ${watchfulSshOptions} "$@"
`

async function installScript(dataDir: string, name: string, content: string): Promise<string> {
  const path = await ensureScript(join(dataDir, 'askpass', name), content)
  if ((await stat(dirname(path))).mode & 0o022) throw new Error('others may write to the askpass folder')
  return path
}

const withoutOurAskpass = { ORVANE_ASKPASS_SESSION: undefined, ORVANE_USER_ASKPASS: undefined }
const noAskpassEnv: Environment = Object.freeze({
  ...withoutOurAskpass,
  SSH_ASKPASS: undefined,
  SSH_ASKPASS_REQUIRE: 'never',
})

const unwatched = (env: Environment): CredentialsEnvironment => ({
  env,
  wasInvoked: () => false,
  dispose: async () => {},
})

/** Declines every question of ssh. Each git command starts from this, unless the person asked for it. */
export async function gitAskpassEnv({
  dataDir,
  logger,
  platform = process.platform,
}: Pick<GitCredentialsOptions, 'dataDir' | 'logger' | 'platform'>): Promise<Environment> {
  if (platform === 'win32') return noAskpassEnv
  try {
    const helper = await installScript(dataDir, 'no-answer.sh', noAnswerScript)
    return Object.freeze({ ...withoutOurAskpass, SSH_ASKPASS: helper, SSH_ASKPASS_REQUIRE: 'force' })
  } catch (err) {
    logger.warn('git runs without the no-answer helper', { err })
    return noAskpassEnv
  }
}

export function createGitCredentials(options: GitCredentialsOptions): GitCredentials {
  const { dataDir, wrapperPath, logger, platform = process.platform } = options
  let hasWarned = false

  async function findUserAskpass({ SSH_ASKPASS: program, SSH_ASKPASS_REQUIRE: required }: Environment) {
    if (!program || platform === 'win32' || required === 'never') return undefined
    if (!isAbsolute(program)) return program
    return access(program, constants.X_OK).then(
      () => program,
      () => undefined,
    )
  }

  async function throughWrapper(userAskpass: string, inherited: Environment): Promise<CredentialsEnvironment> {
    if (!dataDir) throw new Error('askpass data dir is not configured')
    await access(wrapperPath).catch(() => Promise.reject(new Error(`askpass wrapper missing at ${wrapperPath}`)))
    const script = await ensureScript(join(dataDir, 'askpass', 'orvane-askpass.sh'), askpassScript)
    const runtime = options.scriptRuntime()
    const state = await mkdtemp(join(tmpdir(), 'orvane-askpass-'))
    const dispose = () => rm(state, { recursive: true, force: true }).catch(() => {})
    await chmod(state, 0o700).catch(async (err: unknown) => {
      await dispose()
      throw err
    })
    return {
      env: {
        SSH_ASKPASS: script,
        SSH_ASKPASS_REQUIRE: 'force',
        ORVANE_ASKPASS_INNER: userAskpass,
        ORVANE_ASKPASS_STATE: state,
        ORVANE_ASKPASS_PROMPT_MS: String(promptTimeLimitMs),
        ORVANE_ASKPASS_MAX_PROMPTS: String(maxPromptsPerFetch),
        ORVANE_ASKPASS_RUNTIME: runtime.command,
        ORVANE_ASKPASS_MAIN: wrapperPath,
        ORVANE_ASKPASS_RUNTIME_OPTIONS: runtime.options,
        ...(inherited.NODE_OPTIONS && { ORVANE_ASKPASS_USER_RUNTIME_OPTIONS: inherited.NODE_OPTIONS }),
      },
      wasInvoked: () => readdirSync(state).length > 0,
      dispose,
    }
  }

  async function answersFor(intent: FetchIntent, inherited: Environment): Promise<CredentialsEnvironment> {
    if (intent !== 'user') return unwatched({ ...(await gitAskpassEnv(options)), ...noGitPrompts })
    const userAskpass = await findUserAskpass(inherited)
    if (!userAskpass) return unwatched(await gitAskpassEnv(options))
    try {
      return await throughWrapper(userAskpass, inherited)
    } catch (err) {
      if (!hasWarned) logger.warn("ssh askpass wrapper unavailable; fetching with the user's helper unbounded", { err })
      hasWarned = true
      return unwatched({ SSH_ASKPASS: userAskpass, SSH_ASKPASS_REQUIRE: 'force' })
    }
  }

  /**
   * Names the ssh that watches for questions. Of all ways to name git's ssh, this one counts least: a command that the
   * person has set for it stays.
   */
  async function watchfulSsh({ GIT_SSH }: Environment): Promise<Environment> {
    if (GIT_SSH || platform === 'win32') return {}
    try {
      const program = await installScript(dataDir, 'ssh', watchfulSshScript)
      // Some homes lie on a volume from which nothing runs.
      await access(program, constants.X_OK)
      return { GIT_SSH: program }
    } catch (err) {
      logger.warn('ssh may wait long on a dead connection', { err })
      return {}
    }
  }

  return {
    async credentialsFor(intent) {
      const inherited = await options.getEnvironment()
      const ssh = await watchfulSsh(inherited)
      const answers = await answersFor(intent, inherited)
      return { ...answers, env: { ...ssh, ...answers.env } }
    },

    async gitCredentialEnvironment() {
      const userAskpass = await findUserAskpass(await options.getEnvironment())
      return userAskpass ? { SSH_ASKPASS: userAskpass, SSH_ASKPASS_REQUIRE: 'force' } : gitAskpassEnv(options)
    },
  }
}
