import { listWorkingSessions, type DaemonUsage, type DaemonUsageProbe } from '#common/remote/cleanup-report.ts'
import type { RemovalOptions } from '#common/remote/remote-bridge.ts'
import { isSshNetworkFailure } from '#ui/remote/data/connect-failures.ts'

/** What the person chose to clean up. */
export type CleanupToggles = RemovalOptions

interface Probe<Answer> {
  isFetching: boolean
  data: Answer | undefined
}

export interface CleanupFacts {
  usageProbe: Probe<DaemonUsageProbe>
  keyPreview: Probe<{ warning?: string }>
  typedPassword: string
  /** With which the host was last asked. */
  checkedPassword: string | null
  toggles: CleanupToggles
}

/** What of the host can be cleaned up now, and why not the rest. */
export interface CleanupGating {
  sshAuthFailed: boolean
  serverUnreachable: boolean
  daemonUsage: DaemonUsage | null
  daemonInUse: boolean
  remoteCleanupProbing: boolean
  /** The host wants another password. */
  remoteCleanupGated: boolean
  remoteCleanupBlocked: boolean
  remoteCleanupSuppressed: boolean
  effectiveRemoteAuthorizedKeys: boolean
  uninstallArmed: boolean
  /** The choices that take effect. */
  options: CleanupToggles
}

export const isSshAuthFailure = (text: string): boolean =>
  /SSH_AUTH_NEEDED|permission denied \(|permission denied, please|too many authentication failures/i.test(text)

/** A server that runs and gives no answer may be at work for somebody. */
export const isDaemonInUse = ({ usage, isUnanswered }: DaemonUsageProbe): boolean =>
  isUnanswered === true ||
  (usage !== null &&
    listWorkingSessions(usage).length + usage.connectedClients.length + (usage.busyTerminals?.length ?? 0) > 0)

export function computeCleanupGating(facts: CleanupFacts): CleanupGating {
  const { usageProbe, keyPreview, typedPassword, checkedPassword, toggles } = facts
  const warningOf = ({ isFetching, data }: Probe<{ warning?: string }>) => (isFetching ? '' : (data?.warning ?? ''))
  const sshAuthFailed = [keyPreview, usageProbe].some((probe) => isSshAuthFailure(warningOf(probe)))
  const serverUnreachable = isSshNetworkFailure(warningOf(usageProbe))
  const daemonInUse = usageProbe.data !== undefined && isDaemonInUse(usageProbe.data)
  const remoteCleanupProbing = usageProbe.isFetching || keyPreview.isFetching
  const remoteCleanupGated = sshAuthFailed && (typedPassword === '' || typedPassword === checkedPassword)
  const remoteCleanupSuppressed = remoteCleanupProbing || remoteCleanupGated || serverUnreachable
  const effectiveRemoteAuthorizedKeys = !remoteCleanupSuppressed && toggles.remoteAuthorizedKeys
  // Also of a server in use: it stays, and the answer says so.
  const uninstallArmed = !remoteCleanupSuppressed && toggles.remoteUninstall
  return {
    sshAuthFailed,
    serverUnreachable,
    daemonUsage: usageProbe.data?.usage ?? null,
    daemonInUse,
    remoteCleanupProbing,
    remoteCleanupGated,
    remoteCleanupBlocked: serverUnreachable,
    remoteCleanupSuppressed,
    effectiveRemoteAuthorizedKeys,
    uninstallArmed,
    options: { ...toggles, remoteAuthorizedKeys: effectiveRemoteAuthorizedKeys, remoteUninstall: uninstallArmed },
  }
}
