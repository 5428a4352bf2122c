import { isDeepStrictEqual } from 'node:util'
import type { FetchIntent } from '#common/git/network.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { parseGitBoolean } from '#backend/git/config/config-output.ts'
import type { FetchOptions, WriteRunOptions } from '#backend/git/providers/operations/types.ts'
import { failureOutput } from '#backend/git/errors/failure-output.ts'
import {
  isSignInFailure,
  markAsSignInFailure,
  readAccessOutput,
  recognizeCredentialPromptFailure,
  recognizeUnansweredSignIn,
  refusedTokenFailure,
} from '../errors/sign-in-failures.ts'
import type { Environment } from '../facade/config-environment.ts'
import { GitCommandError, hasGitErrorCode } from '../errors/git-command-error.ts'
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { allRemotes, createFetchCooldown } from './fetch-cooldown.ts'
import { createHostAnswers, isSilentHostError, silentHostError } from './host-answers.ts'
import { hideSignIns } from './hidden-sign-ins.ts'
import { gitHostOf, type GitHost } from './host-probe.ts'
import { watchfulSshOptions, type GitCredentials } from './git-credentials.ts'
import { providerCredentialEnv, type ProviderCredentialLookup } from './provider-credentials.ts'

/** The road of every git command that talks to a remote. Failures leave as coded errors. */
export interface RemoteAccess {
  /** `work` gets the run options that carry the credentials. Without a remote, all of them are meant. */
  withRemote<Result>(
    repo: RepositoryHandle,
    remote: string | undefined,
    intent: FetchIntent,
    work: (run: WriteRunOptions) => Promise<Result>,
  ): Promise<Result>
  /** Runs work on an address that no repository has yet. `folder` is named in failures. */
  withAddress<Result>(
    url: string,
    folder: string,
    intent: FetchIntent,
    work: (run: WriteRunOptions) => Promise<Result>,
  ): Promise<Result>
  fetch(repo: RepositoryHandle, options: FetchOptions, intent: FetchIntent): Promise<void>
  /** Ends what a person has begun with remotes: in a repository, from whichever of its worktrees, or with an address. */
  stop(place: string): void
}

interface RemoteAccessOptions {
  lib: GitLibrary
  credentials: GitCredentials
  lookupProviderGitCredential: ProviderCredentialLookup
  getEnvironment: () => Promise<NodeJS.ProcessEnv>
  logger: ScopedLogger
}

/** What hosts answer to a token that has run out, or lacks a right. Some call a private repository "not found" then. */
const refusedAccess =
  /Authentication failed|could not read (?:Username|Password)|terminal prompts disabled|returned error: 40[134]|repository .*not found|refusing to allow/i

/** What git printed, also where the person is told it in other words. */
const outputOf = (failure: unknown): string =>
  failureOutput(failure).stderr || (failure instanceof Error ? failureOutput(failure.cause).stderr : '')

/**
 * The last resort over HTTP, for a host that answers others and has forgotten us: git servers say something every few seconds,
 * however long they compute.
 */
const silenceLimit: Environment = { GIT_HTTP_LOW_SPEED_LIMIT: '1', GIT_HTTP_LOW_SPEED_TIME: '300' }
const isHttpKey = (key: string) => key.startsWith('http.')

/** The host says what the token lacks. That git has no sign-in of its own would tell the person less. */
const lackedRight = /returned error: 403|refusing to allow/i

export function createRemoteAccess({
  lib,
  credentials,
  lookupProviderGitCredential,
  getEnvironment,
  logger,
}: RemoteAccessOptions): RemoteAccess {
  const cooldown = createFetchCooldown()
  const hostAnswers = createHostAnswers({ mayAsk: async (host, cwd) => !(await usesProxy(host, cwd)) })
  /** What persons have begun, by the place that they know it by. */
  const stoppable = new Set<{ place: string; controller: AbortController }>()

  /** Settings and the environment may lead git there another way, and then only git can tell. */
  async function usesProxy({ protocol }: GitHost, cwd: string): Promise<boolean> {
    const [variables, keys] =
      protocol === 'ssh'
        ? [/^GIT_SSH(?:_COMMAND)?$/, String.raw`^core\.sshcommand$`]
        : [/^(?:(?:https?|all)_proxy|git_proxy_command)$/i, String.raw`^((http|remote)\..*proxy|core\.gitproxy)$`]
    const env = await getEnvironment()
    if (Object.entries(env).some(([name, value]) => value && variables.test(name))) return true
    const settings = await lib.provider.config.getConfigRegexCore(cwd, keys)
    return settings.values().some(Boolean)
  }

  /** The person's own settings count more, and the variables would hide them from git. */
  async function limitSilence(env: NodeJS.ProcessEnv, cwd: string): Promise<Environment> {
    const keys = String.raw`^(?:http\.(.*\.)?lowspeed(limit|time)|core\.sshcommand)$`
    const settings = await lib.provider.config.getConfigRegexCore(cwd, keys).catch(() => new Map<string, string>())
    const ssh = env.GIT_SSH_COMMAND || settings.get('core.sshcommand')
    const isLimited = Object.keys(silenceLimit).some((name) => env[name]) || settings.keys().some(isHttpKey)
    return {
      ...(!isLimited && silenceLimit),
      // A command of the person's own hides ours from git. Of an option that is named twice, ssh takes the first.
      ...(ssh && /^(?:\S*\/)?ssh(?:\s|$)/.test(ssh) && { GIT_SSH_COMMAND: `${ssh} ${watchfulSshOptions}` }),
    }
  }

  /** Ends `work` when a host falls silent, or when a person stops it. Both kill git, which then leaves no lock. */
  async function whileAnswering<Result>(
    place: string,
    asked: { addresses: readonly string[]; cwd: string },
    intent: FetchIntent,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const [silent] = await hostAnswers.findSilent(asked, intent)
    if (silent !== undefined) throw silentHostError(gitHostOf(silent)!.name)
    const controller = new AbortController()
    const begun = { place, controller }
    if (intent === 'user') stoppable.add(begun)
    using _watch = hostAnswers.watch(asked, (err) => controller.abort(err))
    try {
      return await work(controller.signal)
    } catch (err) {
      throw controller.signal.aborted && hasGitErrorCode(err, 'CANCELLED') ? controller.signal.reason : err
    } finally {
      stoppable.delete(begun)
    }
  }

  const withRemote: RemoteAccess['withRemote'] = async (repo, remote, intent, work) => {
    await lib.open(repo.path)
    const repository = lib.provider.cache.getCommonPath(repo.path)
    const key = remote ?? allRemotes
    if (intent === 'unattended') cooldown.assertNotCoolingDown(repository, key)

    // Of all remotes: one that lies inside another's address must not get that one's header.
    const remotes = await repo.remotes.getRemotes()
    const addressesOf = (some: typeof remotes) => some.flatMap(({ urls }) => urls.map(({ url }) => url))
    const asked = remote === undefined ? remotes : remotes.filter(({ name }) => name === remote)
    try {
      const result = await whileAnswering(
        repository,
        { addresses: addressesOf(asked), cwd: repo.path },
        intent,
        (signal) =>
          withCredentials(addressesOf(remotes), repo.path, intent, (run) => work({ ...run, cancellation: signal })),
      )
      cooldown.recordSuccess(repository, key)
      return result
    } catch (failure) {
      cooldown.recordFailure(repository, key, failure)
      throw failure
    }
  }

  async function withCredentials<Result>(
    addresses: string[],
    path: string,
    intent: FetchIntent,
    work: (run: WriteRunOptions) => Promise<Result>,
  ): Promise<Result> {
    const given = await getEnvironment()
    const signIns = hideSignIns(addresses, given)
    const baseEnv = { ...given, ...signIns }
    const credentialsOf = (account: number) =>
      providerCredentialEnv(lookupProviderGitCredential, addresses, logger, { account, baseEnv })
    const limit = await limitSilence(baseEnv, path)
    const run = (providerEnv: Environment | undefined, asked: FetchIntent) =>
      runWithAskpass(path, asked, (askpass) =>
        work({
          env: { ...limit, ...signIns, ...providerEnv, ...askpass },
          timeout: 0,
          priority: intent === 'unattended' ? 'background' : undefined,
        }),
      )
    const refusals: unknown[] = []
    let used: Environment | undefined
    for (;;) {
      const provider = await credentialsOf(refusals.length)
      if (!provider || isDeepStrictEqual(provider.env, used)) break
      used = provider.env
      try {
        // No answer of the person could help while the provider's header is sent.
        return await run(provider.env, provider.coversAll ? 'unattended' : intent)
      } catch (failure) {
        if (!refusedAccess.test(readAccessOutput(outputOf(failure)))) throw failure
        // Another account of the person may well see the repository.
        refusals.push(failure)
      }
    }
    if (refusals.length === 0) return run(undefined, intent)
    // The tokens have run out, or may do less than the person: git signs in as it would in a terminal.
    logger.info('a git host refused the provider credential; git signs in by itself', { path })
    return run(undefined, intent).catch((err: unknown) => {
      const hasNone = recognizeCredentialPromptFailure(failureOutput(err).stderr) && !isSignInFailure(err)
      if (!hasNone) throw err
      // With the token, git may have fetched other remotes, and names only those that failed.
      throw (
        refusals.find((failure) => lackedRight.test(outputOf(failure))) ?? refusedTokenFailure(outputOf(refusals[0]))
      )
    })
  }

  async function runWithAskpass<Result>(
    path: string,
    intent: FetchIntent,
    work: (askpassEnv: Environment) => Promise<Result>,
  ): Promise<Result> {
    const askpass = await credentials.credentialsFor(intent)
    try {
      return await work(askpass.env)
    } catch (err) {
      const failure = recognizeUnansweredSignIn(err) ?? toGitCommandError(err, path, lib.untrustedLocations)
      if (askpass.wasInvoked() || recognizeUnansweredSignIn(err)) markAsSignInFailure(failure)
      throw failure
    } finally {
      await askpass.dispose()
    }
  }

  const fetch: RemoteAccess['fetch'] = async (repo, options, intent) => {
    const fetchFrom = (remote: string | undefined) =>
      withRemote(repo, remote, intent, (run) =>
        repo.operations.fetch(remote ? { ...options, all: false, remote } : options, run),
      )
    if (!options.all) return fetchFrom(options.branch?.remoteName ?? options.remote)
    try {
      await fetchFrom(undefined)
    } catch (err) {
      if (!isSilentHostError(err)) throw err
      await fetchFromOthers(repo, intent, fetchFrom, err)
    }
  }

  /** One remote whose host is silent keeps nobody from the others. */
  async function fetchFromOthers(
    repo: RepositoryHandle,
    intent: FetchIntent,
    fetchFrom: (remote: string) => Promise<void>,
    failure: GitCommandError,
  ): Promise<void> {
    const left: string[] = []
    for (const { name, urls } of await repo.remotes.getRemotes()) {
      const asked = { addresses: urls.map(({ url }) => url), cwd: repo.path }
      const isSkipped = parseGitBoolean(await repo.config.getConfig(`remote.${name}.skipfetchall`))
      if (isSkipped) continue
      if ((await hostAnswers.findSilent(asked, 'unattended')).length > 0) left.push(name)
      else await fetchFrom(name)
    }
    // As git names them, by which callers tell what is missing.
    const stderr = left.map((name) => `error: could not fetch ${name}`).join('\n')
    throw new GitCommandError(failure.code, failure.message, { stderr })
  }

  return {
    withRemote,
    withAddress: (url, folder, intent, work) =>
      whileAnswering(url, { addresses: [url], cwd: folder }, intent, (signal) =>
        withCredentials([url], folder, intent, (run) => work({ ...run, cancellation: signal })),
      ),
    fetch,
    stop(place) {
      const repository = lib.provider.cache.getCommonPath(place)
      for (const begun of stoppable)
        if (begun.place === place || begun.place === repository)
          begun.controller.abort(new GitCommandError('CANCELLED', 'It was stopped.'))
    },
  }
}
