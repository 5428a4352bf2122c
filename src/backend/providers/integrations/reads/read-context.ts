import { isTrackerIntegration, type IntegrationId } from '#common/providers/integration-ids.ts'
import type { IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import type { RemoteConfig } from '../frame/context.ts'
import type { IntegrationBase } from '../frame/integration-base.ts'
import type { GitHostIntegration } from '../git-host/git-host-integration.ts'
import type { IssuesIntegration } from '../trackers/issues-integration.ts'
import { ReadReport } from './read-report.ts'
import { notConnectedWarning, unsupportedReadWarning } from './read-warnings.ts'

/** The part of the integration service that the reads use. */
export interface ReadContext {
  getConfigured(id: IntegrationId): readonly { id: string; domain?: string; baseUrl?: string; primary?: boolean }[]
  getRemoteConfigs(): readonly RemoteConfig[]
  getIntegrationForRead(id: IntegrationId, connectionId?: string, domain?: string): Promise<IntegrationBase | undefined>
  /** Warnings that say why no integration could be used; none when simply nothing is connected. */
  earlyReturnConnectionWarnings(
    id: IntegrationId,
    connectionId?: string,
    domain?: string,
  ): { warnings: IntegrationWarning[]; fetchFailed: boolean }
  domainForRead(
    integration: IntegrationBase,
    id: IntegrationId,
    connectionId?: string,
    domain?: string,
  ): string | undefined
  resolveDomainForRead(id: IntegrationId, connectionId?: string, domain?: string): string | undefined
  forceRefreshIfRequested(
    integration: IntegrationBase,
    forceSync: boolean | undefined,
    connectionId?: string,
    options?: { throwOnFailure?: boolean },
  ): Promise<void>
}

/**
 * Names a connection to read. Without a connection id it is the primary one; for a self-hosted kind, that of `domain`.
 */
export interface ReadTarget {
  providerId: IntegrationId
  connectionId?: string
  domain?: string
  /** Whether the connection's session is first fetched again. */
  forceSync?: boolean
}

export interface OpenedRead<Integration> {
  /** The integration; absent when there is none to read with. The report then says why. */
  integration: Integration | undefined
  report: ReadReport
}

export const isTracker = (integration: IntegrationBase): integration is IssuesIntegration =>
  isTrackerIntegration(integration.id)

export const isGitHost = (integration: IntegrationBase): integration is GitHostIntegration => integration.type === 'git'

/**
 * Finds the integration for a read. With `required`, a provider that is not connected is a failure even when no
 * connection was named.
 */
export async function openRead(
  context: ReadContext,
  { providerId, connectionId, domain, forceSync }: ReadTarget,
  required = false,
): Promise<OpenedRead<IntegrationBase>> {
  const integration = await context.getIntegrationForRead(providerId, connectionId, domain)
  const reportedDomain = integration
    ? context.domainForRead(integration, providerId, connectionId, domain)
    : context.resolveDomainForRead(providerId, connectionId, domain)
  const expectsSession = required || connectionId !== undefined || domain !== undefined
  const report = new ReadReport({ providerId, connectionId, domain: reportedDomain }, expectsSession)
  if (integration) {
    await context.forceRefreshIfRequested(integration, forceSync, connectionId)
    return { integration, report }
  }
  const { warnings, fetchFailed } = context.earlyReturnConnectionWarnings(providerId, connectionId, domain)
  for (const warning of warnings) report.warn(warning)
  report.fetchFailed = report.requestFailed = fetchFailed
  if (required) report.fail(warnings[0] ?? notConnectedWarning(report.origin))
  return { integration, report }
}

/** `openRead` for git hosts only. `reads` names what isn't supported, in the warning for a tracker. */
export async function openGitHostRead(
  context: ReadContext,
  target: ReadTarget,
  reads: string,
  required?: boolean,
): Promise<OpenedRead<GitHostIntegration>> {
  if (isTrackerIntegration(target.providerId)) return refuseRead(context, target, reads)
  const { integration, report } = await openRead(context, target, required)
  return !integration || isGitHost(integration) ? { integration, report } : refuseRead(context, target, reads)
}

export async function openTrackerRead(
  context: ReadContext,
  target: ReadTarget,
  reads: string,
): Promise<OpenedRead<IssuesIntegration>> {
  if (!isTrackerIntegration(target.providerId)) return refuseRead(context, target, reads)
  const { integration, report } = await openRead(context, target)
  return !integration || isTracker(integration) ? { integration, report } : refuseRead(context, target, reads)
}

function refuseRead(
  context: ReadContext,
  { providerId, connectionId, domain }: ReadTarget,
  reads: string,
): OpenedRead<never> {
  const origin = { providerId, connectionId, domain: context.resolveDomainForRead(providerId, connectionId, domain) }
  const report = new ReadReport(origin, true)
  report.fail(unsupportedReadWarning(origin, reads))
  return { integration: undefined, report }
}
