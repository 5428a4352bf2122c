import type { AccountUser, AiCredits, AiUsageBreakdown, Whoami } from '#common/account/account.ts'
import type { AccessTokenClear, AuthState, PushedTokenAnswer } from '#common/account/auth-state.ts'

/** The maker's account service. Reads answer null while nobody is signed in. */
export interface AccountSignatures {
  'account.getUser': () => AccountUser | null
  'account.whoami': () => Whoami | null
  /** False when the service could not be read. */
  'account.refreshAccount': () => boolean
  'account.getAiCredits': (organizationId: string) => AiCredits | null
  'account.getAiUsageBreakdown': (organizationId: string, usageId: string) => AiUsageBreakdown | null

  'app.getAuthState': () => AuthState
  'app.getCredentialEpoch': () => string
  'app.getLoginUrl': (redirectUri?: string | null, mode?: string | null) => string
  'app.getConnectUrl': (redirectUri: string, providerId: string, expectedEpoch?: string) => string
  'app.exchangeAuthCode': (code: string) => AuthState
  'app.setAccessToken': (token: string, expiresAt?: number | null, holderId?: string) => PushedTokenAnswer
  'app.clearInMemoryAuth': (options?: AccessTokenClear) => AuthState
  'app.logout': () => void
  'app.listFeatureFlags': (options?: {
    mode?: 'authenticated' | 'anonymous'
    forceRefresh?: boolean
  }) => { key: string; enabled: boolean; variant?: string }[]
  /** The person's group in each experiment, by the experiment's flag. */
  'app.listExperimentArms': () => Record<string, string>
}
