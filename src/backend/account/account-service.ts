import type { AccountUser, Whoami } from '#common/account/account.ts'
import { createCredentialScopedCache } from '#backend/foundation/flags/credential-scoped-cache.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AccountBackend } from './account-backend.ts'
import type { CredentialSource } from './credential.ts'

/** The signed-in person, cached for as long as their credential is in force. */
export interface AccountService {
  getUser(options?: { forceRefresh?: boolean }): Promise<AccountUser | null>
  whoami(options?: { forceRefresh?: boolean }): Promise<Whoami | null>
  /** Answers the cached person without asking the service. @uncalled */
  peekWhoami(): Whoami | null
  /** Reads the person and their account anew. False when one of the two could not be read. */
  refresh(reason: string): Promise<boolean>
  invalidate(): void
}

/** Keeps the last whoami, so that a start shows it at once. */
export interface WhoamiPersistence {
  loadWhoami(): Whoami | null
  saveWhoami(whoami: Whoami): void
}

const userFreshMs = 10 * 60_000

export function createAccountService({
  backend,
  holders,
  persistence,
  logger: parent,
}: {
  backend: AccountBackend
  holders: CredentialSource
  persistence: WhoamiPersistence
  logger: ScopedLogger
}): AccountService {
  const logger = parent.child('account-service')
  const tenure = () => holders.getCredentialTenure()
  const users = createCredentialScopedCache<'user', AccountUser | null>(tenure)
  const whoamis = createCredentialScopedCache<'whoami', Whoami | null>(tenure)

  const stored = holders.getAccessToken() && persistence.loadWhoami()
  // Dated to the beginning of time, so that its first use reads it anew.
  if (stored) whoamis.seed('whoami', stored, 0)

  // The cache calls this only for an answer whose credential is still in force.
  const save = (whoami: Whoami | null) => whoami && persistence.saveWhoami(whoami)

  const service: AccountService = {
    getUser: (options) => users.get('user', userFreshMs, () => backend.getUser(), undefined, options),
    whoami: (options) => whoamis.get('whoami', userFreshMs, () => backend.whoami(), save, options),
    peekWhoami: () => whoamis.peek('whoami')?.data ?? null,
    async refresh(reason) {
      service.invalidate()
      try {
        await Promise.all([service.getUser({ forceRefresh: true }), service.whoami({ forceRefresh: true })])
        return true
      } catch (err) {
        logger.warn('account refresh failed', { reason, err })
        return false
      }
    },
    invalidate() {
      users.invalidateAll()
      whoamis.invalidateAll()
    },
  }
  return service
}
