import { isDeepStrictEqual } from 'node:util'
import type { FetchIntent } from '#common/git/network.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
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
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { allRemotes, createFetchCooldown } from './fetch-cooldown.ts'
import type { GitCredentials } from './git-credentials.ts'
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
  /** The same for an address that no repository has yet. `folder` is named in failures. */
  withAddress<Result>(
    url: string,
    folder: string,
    intent: FetchIntent,
    work: (run: WriteRunOptions) => Promise<Result>,
  ): Promise<Result>
  fetch(repo: RepositoryHandle, options: FetchOptions, intent: FetchIntent): Promise<void>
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

  const withRemote: RemoteAccess['withRemote'] = async (repo, remote, intent, work) => {
    await lib.open(repo.path)
    const repository = lib.provider.cache.getCommonPath(repo.path)
    const key = remote ?? allRemotes
    if (intent === 'unattended') cooldown.assertNotCoolingDown(repository, key)

    // Of all remotes: one that lies inside another's address must not get that one's header.
    const addresses = (await repo.remotes.getRemotes()).flatMap(({ urls }) => urls.map(({ url }) => url))
    try {
      const result = await withCredentials(addresses, repo.path, intent, work)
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
    const baseEnv = await getEnvironment()
    const credentialsOf = (account: number) =>
      providerCredentialEnv(lookupProviderGitCredential, addresses, logger, { account, baseEnv })
    const run = (providerEnv: Environment | undefined, asked: FetchIntent) =>
      runWithAskpass(path, asked, (askpass) =>
        work({
          env: { ...providerEnv, ...askpass },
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

  return {
    withRemote,
    withAddress: (url, ...rest) => withCredentials([url], ...rest),
    fetch: (repo, options, intent) =>
      withRemote(repo, options.all ? undefined : (options.branch?.remoteName ?? options.remote), intent, (run) =>
        repo.operations.fetch(options, run),
      ),
  }
}
