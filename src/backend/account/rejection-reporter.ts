import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Credential } from './credential.ts'
import type { AccountTokenHolders } from './token-holders.ts'
import type { AccessTokenProbe } from './verify-token.ts'

/** One refusal proves little, so a credential counts as rejected only when a probe of its own confirms it. */
export interface CredentialRejectionReporter {
  observe(source: string, status: number): void
  /** Reports that a service refused the credential. Never fails. */
  report(source: string, options?: { force?: boolean }): Promise<void>
}

interface ProbeState {
  tenure: number
  inFlight?: Promise<void>
  settledAt?: number
}

const probePauseMs = 60_000

export function createCredentialRejectionReporter({
  probe,
  holders,
  logger: parent,
  now = Date.now,
}: {
  probe: AccessTokenProbe
  holders: Pick<AccountTokenHolders, 'getServedCredential' | 'isCredentialRejected' | 'markCredentialRejected'>
  logger: ScopedLogger
  now?: () => number
}): CredentialRejectionReporter {
  const logger = parent.child('credential-rejection')
  let state: ProbeState | undefined

  async function confirm({ tenure, token }: Credential, source: string): Promise<void> {
    try {
      const verdict = await probe(token.reveal())
      if (verdict === 'rejected') holders.markCredentialRejected(tenure)
      else logger.info('refusal not confirmed', { source, verdict })
    } catch (err) {
      logger.warn('confirmation probe threw', { source, err })
    }
  }

  async function check(source: string, force: boolean): Promise<void> {
    const credential = holders.getServedCredential()
    if (!credential || holders.isCredentialRejected(credential.tenure)) return
    if (state?.tenure !== credential.tenure) state = { tenure: credential.tenure }
    const own = state
    if (own.inFlight) return own.inFlight.then(() => (force ? check(source, force) : undefined))
    if (!force && own.settledAt !== undefined && now() - own.settledAt < probePauseMs) return
    own.inFlight = confirm(credential, source).then(() => {
      own.inFlight = undefined
      own.settledAt = now()
    })
    return own.inFlight
  }

  const report: CredentialRejectionReporter['report'] = (source, { force = false } = {}) =>
    check(source, force).catch((err: unknown) => logger.warn('credential rejection report failed', { source, err }))

  return {
    report,
    observe(source, status) {
      if (status === 401 || status === 403) void report(source)
    },
  }
}
