import type { AccountRemovalSummary, HistoryMode, ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import type {
  AdapterBinaries,
  AdapterUpdateStatus,
  BinaryPathVerdict,
  MutationResult,
} from '#common/agents/installs.ts'
import type { LaunchWaitAnswer } from '#common/agents/launch-wait.ts'
import type {
  AdapterAuthStatus,
  AuthenticationOutcome,
  CallbackDelivery,
  StartedAuthentication,
  StoredFormValues,
} from '#common/agents/sign-in.ts'
import type { UsageResetOutcome, UsageResult } from '#common/agents/usage.ts'

/** The id of an account. Null, or the id of the agent's own slot, means the program's own login. */
type AccountId = string | null
type ForAccount<Answer> = (adapterId: string, accountId?: AccountId) => Answer
type Authenticate = (
  adapterId: string,
  methodId: string,
  vars?: Record<string, string> | null,
  accountId?: AccountId,
) => StartedAuthentication

/** The programs of agents, their accounts, sign-ins and usage. */
export interface AgentAccountSignatures {
  'agent.listAdapterBinaries': (adapterId: string) => AdapterBinaries
  'agent.validateBinaryPath': (path: string) => BinaryPathVerdict
  'agent.installAdapter': (adapterId: string, methodId: string) => MutationResult
  'agent.upgradeAdapter': (adapterId: string) => MutationResult
  /** False when nothing was being installed or removed for the agent. */
  'agent.cancelAdapterMutation': (adapterId: string) => boolean
  'agent.listAdapterUpdates': () => AdapterUpdateStatus[]
  'agent.dismissAdapterUpdateNotice': () => void

  'agent.listClaudeAccounts': () => ListedAgentAccount[]
  'agent.createClaudeAccount': (
    baseAdapterId: string,
    label?: string | null,
    historyMode?: HistoryMode | null,
  ) => ListedAgentAccount
  'agent.renameClaudeAccount': (id: string, label: string) => void
  'agent.setClaudeAccountColor': (id: string, color: string | null) => void
  'agent.setClaudeAccountHistoryMode': (id: string, historyMode: HistoryMode) => void
  'agent.relinkClaudeAccountSharedConfig': (id: string, name: string) => void
  'agent.keepClaudeAccountOwnConfig': (id: string, name: string) => void
  'agent.getClaudeAccountRemovalImpact': (id: string) => AccountRemovalSummary
  /** `allowedDeletions` are the `deletedSessionIds` to which the user agreed. */
  'agent.deleteClaudeAccount': (id: string, allowedDeletions?: string[] | null) => void

  'agent.getAdapterAuthMethods': (adapterId: string) => AuthMethodDescriptor[]
  'agent.checkAdapterAuth': ForAccount<boolean>
  /** The person's answer to the `launchObstacles` of sessions and runs. */
  'agent.answerLaunchWait': (answer: LaunchWaitAnswer) => void
  'agent.isAdapterAuthenticated': ForAccount<boolean>
  'agent.getAdapterAuthStatus': ForAccount<AdapterAuthStatus>
  'agent.revalidateAdapterLogin': ForAccount<boolean>
  'agent.clearAdapterAuth': ForAccount<void>
  'agent.listAdapterAuthEnvNames': ForAccount<string[]>
  'agent.getAdapterAuthFormValues': (
    adapterId: string,
    methodId: string,
    accountId?: AccountId,
  ) => StoredFormValues | null
  /** Answers when the account is signed in, or at once with the terminal in which the sign-in happens. */
  'agent.authenticateAdapter': Authenticate
  'agent.startAdapterAuthentication': Authenticate
  'agent.waitAdapterAuthentication': (adapterId: string, requestId: string) => AuthenticationOutcome
  'agent.cancelAdapterAuthentication': (adapterId: string, requestId: string) => void
  'agent.confirmAdapterTerminalAuth': (adapterId: string, terminalId: string, accountId?: AccountId) => boolean
  'agent.completeAuthCallback': (terminalId: string, pastedUrl: string) => CallbackDelivery
  'agent.startAdapterSignIn': (adapterId: string, methodId: string, accountId?: AccountId) => { flowId: string }
  'agent.submitAdapterSignInCode': (flowId: string, code: string) => void
  'agent.cancelAdapterSignIn': (flowId: string) => void
  'agent.pushAdapterAuthCache': (
    adapterId: string,
    json: string,
    opts?: { expectRemoteMtimeBefore?: number | null } | null,
    accountId?: AccountId,
  ) => void
  'agent.getAdapterAuthCacheMtime': ForAccount<number | null>

  'agent.getUsageSnapshot': ForAccount<UsageResult>
  /** A subscription ends with the connection of its page. */
  'agent.subscribeUsage': (adapterId: string, callerId: string, accountId?: AccountId) => void
  'agent.unsubscribeUsage': (adapterId: string, callerId: string, accountId?: AccountId) => void
  'agent.refreshUsage': ForAccount<UsageResult | null>
  'agent.redeemUsageReset': (
    adapterId: string,
    creditId: string,
    requestId: string,
    accountId?: AccountId,
  ) => UsageResetOutcome
  /** Sends the session's held prompts although its account seems used up. */
  'agent.releaseQuotaHold': (sessionId: string) => void
}
