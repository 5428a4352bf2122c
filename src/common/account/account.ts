import type { OrgAgentPolicy } from '../records/org-agent-policy.ts'

/** The signed-in person, as the account service describes them. */
export interface AccountUser {
  name: string | null
  username: string | null
  email: string | null
  avatarUrl: string | null
  status: string | null
}

export interface Organisation {
  id: string
  name: string
  role?: string
  /** What the organisation allows its members' agents; absent when it has no rules. */
  agentPolicy?: OrgAgentPolicy
}

/** Who is signed in to the account service. */
export interface Whoami {
  user: { id: string; email: string; name: string }
  organization: Organisation | null
  otherOrganizations: Organisation[]
}

export interface CreditMeter {
  limit: number
  used: number
}

export interface AiCredits {
  own: CreditMeter
  shared: CreditMeter | null
  resetsOn: string | null
}

/** An organisation without a shared budget has only its own. */
export const areCreditsUsedUp = ({ own, shared }: AiCredits): boolean =>
  [own, shared].every((meter) => !meter || meter.used >= meter.limit)

export type AiUsageBreakdown = { action: string; tokensUsed: number }[]
