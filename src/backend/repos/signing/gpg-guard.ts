import type { PassphraseRequest } from '#common/git/signing.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { GpgCancelledError, GpgError } from '../errors/signing-errors.ts'
import type { GpgTools } from './gpg-tools.ts'
import type { PassphraseCache } from './passphrase-cache.ts'

interface GuardContext {
  tools: GpgTools
  askPassphrase: (request: Omit<PassphraseRequest, 'repoPath'>) => Promise<string | null>
  cache: PassphraseCache
  logger: ScopedLogger
}

/** Makes the gpg agent hold the key's passphrase, so that git's own call of gpg opens no prompt that nobody sees. */
export async function warmGpgGuard(
  { tools, askPassphrase, cache, logger }: GuardContext,
  repoPath: string,
  { signingKey: keyId, gpgProgram }: { signingKey?: string; gpgProgram?: string },
): Promise<void> {
  if (!keyId) throw new GpgError('noKey')
  const program = gpgProgram || 'gpg'
  const [{ isGpg21Plus }, keyLabel] = await Promise.all([
    tools.readGpgVersion(program),
    tools.readKeyLabel(program, keyId),
  ])
  // Not beside the others: no agent starts before gpg has made its folder, which it does when it is first asked for a key.
  const agent = await tools.readAgentStatus()
  if (!agent.reachable) throw new GpgError('agentUnavailable')
  if (!agent.gpgconfAvailable) throw new GpgError('gpgconfNotFound')
  if (agent.cacheTtlSeconds === 0) throw new GpgError('agentCacheDisabled')

  async function signs(key: string, passphrase?: string): Promise<boolean> {
    try {
      await tools.trySignature(program, key, isGpg21Plus, passphrase)
    } catch (err) {
      if (err instanceof GpgError && err.reason === 'badPassphrase') return false
      throw err
    }
    logger.info('gpg guard warmed', { repoPath, keyId })
    return true
  }

  logger.debug('gpg guard warming', { repoPath, keyId })
  if (await signs(keyId)) return
  const cached = cache.get(keyId)
  if (cached !== undefined && (await signs(keyId, cached))) return
  cache.invalidate(keyId)

  for (let attempts = 1; ; attempts++) {
    const previousError = attempts > 1 ? 'badPassphrase' : undefined
    const passphrase = await askPassphrase({ keyId, keyLabel, attempts, previousError }).catch(() => null)
    if (passphrase === null) throw new GpgCancelledError()
    if (await signs(keyId, passphrase)) return cache.set(keyId, passphrase)
    logger.debug('gpg passphrase rejected, reprompting', { attempts, reason: 'badPassphrase' })
  }
}
