import { randomUUID } from 'node:crypto'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { ConnectionRole } from '#common/server/access.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { SigningError } from '#backend/git/errors/commit-errors.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import {
  CallerIdMissingError,
  ServeModeSigningDisabledError,
  sshSigningTexts,
  UnsupportedSigningFormatError,
  type SigningOperation,
} from '../errors/signing-errors.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { warmGpgGuard } from './gpg-guard.ts'
import { createGpgTools } from './gpg-tools.ts'
import { createPassphraseCache } from './passphrase-cache.ts'
import { createPassphrasePrompt, type PassphrasePrompt } from './passphrase-prompt.ts'

/** Who asks for an operation that may sign. */
export interface GitCaller {
  /** The page that would be asked for a passphrase. */
  callerId: string | undefined
  /** The role of the caller's connection; `none` for work that no page started. */
  transport: ConnectionRole | 'none'
}

/** For automations, tools and other work without a page: it signs only with a passphrase that is held already. */
export const unattendedCaller: GitCaller = { callerId: 'unattended', transport: 'none' }

const signingPolicies = { owner: 'interactive', client: 'disabled-serve', none: 'noninteractive' } as const

const resolveSigningPolicy = (transport: GitCaller['transport']) => signingPolicies[transport]

export interface Signing {
  /** Where the repository signs with GPG, runs the operation only once the agent holds the passphrase. */
  withSigningGuard<Result>(
    repo: RepositoryHandle,
    operation: SigningOperation,
    caller: GitCaller,
    run: () => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result>
  provideGpgPassphrase: PassphrasePrompt['resolve']
}

/** Where no key is configured, git has gpg choose one by this name: as it is configured, whatever the mailmap says. */
async function readCommitter(repo: RepositoryHandle): Promise<string | undefined> {
  const user = await repo.config.getConfigRegex(String.raw`^user\.(name|email)$`)
  const [name, email] = [user.get('user.name'), user.get('user.email')]
  return name && email && `${name} <${email}>`
}

export function createSigning({
  events,
  logger,
  getEnvironment,
}: {
  events: BackendEventEmitter
  logger: ScopedLogger
  getEnvironment: () => Promise<NodeJS.ProcessEnv>
}): Signing {
  const tools = createGpgTools({ getEnvironment })
  const cache = createPassphraseCache()
  const prompt = createPassphrasePrompt(events)
  const runQueue = createKeyedQueue()

  return {
    provideGpgPassphrase: (sessionId, passphrase) => prompt.resolve(sessionId, passphrase),

    async withSigningGuard(repo, operation, { callerId, transport }, run, signal) {
      const config = await repo.config.getSigningConfig()
      if (!config.enabled) return run()
      if (config.format !== 'gpg' && config.format !== 'openpgp') {
        return run().catch((err: unknown) => {
          const reason = err instanceof SigningError ? err.details.reason : findFailureReason('signing', err)
          if (!reason) throw err
          const text = config.format === 'ssh' && sshSigningTexts[reason]
          throw text
            ? new GitCommandError('COMMAND_FAILED', text, { cause: err })
            : new UnsupportedSigningFormatError(config.format, operation, err)
        })
      }

      if (!callerId || callerId === 'anonymous') throw new CallerIdMissingError(operation)
      const policy = resolveSigningPolicy(transport)
      if (policy === 'disabled-serve') throw new ServeModeSigningDisabledError(operation)
      const repoPath = repo.path
      return runQueue.run(repoPath, async () => {
        await warmGpgGuard(
          {
            tools,
            cache,
            logger,
            askPassphrase: async (request) =>
              policy === 'interactive' ? prompt.open(randomUUID(), callerId, { ...request, repoPath }, signal) : null,
          },
          repoPath,
          { ...config, signingKey: config.signingKey || (await readCommitter(repo)) },
        )
        return run()
      })
    },
  }
}
