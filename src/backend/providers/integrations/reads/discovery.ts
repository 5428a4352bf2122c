/*
 * Finds what a person can choose from across connected providers: organizations, projects and the
 * account itself. The list functions hand a callback to `readProviders`, which opens each
 * provider, runs the callback with a report of its own and merges the answers. Callbacks put
 * results through `report.take` and mostly through `takeListing`, which marks an incomplete list
 * as failed. The account read opens its single target directly, as there is nothing to merge.
 */
import {
  integrationIds,
  isAzureIntegration,
  isTrackerIntegration,
  type IntegrationId,
} from '#common/providers/integration-ids.ts'
import type { Account } from '#common/providers/models/item-parts.ts'
import { toError } from '#common/async/cancellation.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { IntegrationBase } from '../frame/integration-base.ts'
import type { ProviderOrganization, ProviderProject } from '../git-host/hook-types.ts'
import type { LinearIntegration } from '../trackers/linear/linear-integration.ts'
import type { TrackerResource } from '../trackers/tracker-types.ts'
import { isGitHost, isTracker, openRead, type ReadContext, type ReadTarget } from './read-context.ts'
import { mergeWarnings, type ReadAnswer, type ReadReport } from './read-report.ts'
import { notConnectedWarning, unsupportedWarning } from './read-warnings.ts'
import { matchesSelector } from './tracker-selectors.ts'

/** Names a connection. Without a provider id every provider is read, and the connection and domain are ignored. */
export type DiscoveryOptions = Partial<ReadTarget>

/** A project. That of a tracker also has its key, and its site or workspace. */
export type ProjectRow = ProviderProject & { key?: string; resource?: TrackerResource }

export interface LinearProjectRow {
  id: string
  providerId: 'linear'
  name: string
  state: string
  url: string
}

/**
 * With a provider id only that provider is read and `everyId` is ignored; without one, each id in
 * `everyId` becomes a target. Rows keep the order of the targets, and one failed provider sets
 * `fetchFailed` for the whole answer while the rows of the others stay.
 */
async function readProviders<Row>(
  context: ReadContext,
  options: DiscoveryOptions,
  everyId: readonly IntegrationId[],
  read: (integration: IntegrationBase, report: ReadReport) => Promise<Row[]>,
): Promise<ReadAnswer<Row>> {
  const { providerId, forceSync } = options
  // A connection or domain without its provider would otherwise be dropped without notice, and the
  // caller would get the rows of all providers.
  if (providerId === undefined && (options.connectionId ?? options.domain) !== undefined) {
    throw new TypeError("A 'connectionId' or 'domain' needs the 'providerId' that it belongs to")
  }
  // When every provider is read, only `forceSync` is carried over.
  const targets = providerId ? [{ ...options, providerId }] : everyId.map((id) => ({ providerId: id, forceSync }))
  const answers = await mapWithConcurrency(targets, providerConcurrency, async (target) => {
    const { integration, report } = await openRead(context, target)
    return report.answer(integration ? await read(integration, report) : [])
  })
  const fetchFailed = answers.some((answer) => answer.fetchFailed)
  return { items: answers.flatMap(({ items }) => items), warnings: mergeWarnings(answers), fetchFailed }
}

/**
 * The rows of a list from which somebody chooses. An incomplete one counts as failed, because the person could miss
 * their item.
 */
export function takeListing<Row>(report: ReadReport, label: string, listing: PagedResult<Row> | undefined): Row[] {
  report.addMetadata(listing?.metadata)
  // A listing can say in three ways that it is incomplete, and one is enough. More pages count as
  // well, because nobody here goes on to read them.
  if (listing?.truncated || listing?.paging?.truncated || listing?.paging?.more) report.truncate(label, 'exhausted')
  // Has to follow the lines that can mark the report as truncated. It only raises the flag, so an
  // earlier failure isn't cleared.
  report.fetchFailed ||= report.truncated
  return listing?.values ?? []
}

export function listOrgs(
  context: ReadContext,
  options: DiscoveryOptions = {},
): Promise<ReadAnswer<ProviderOrganization>> {
  return readProviders(context, options, integrationIds, async (integration, report) => {
    const { providerId, connectionId } = report.origin
    if (isTracker(integration)) {
      // The resources of a tracker, such as its sites or workspaces, stand in for organizations.
      const resources = report.take(await integration.getResourcesForUserResultCore(connectionId)) ?? []
      return resources.map(({ id, name, url }) => ({ id, providerId, name, url }))
    }
    if (!isGitHost(integration) || !integration.supportsOrganizationDiscovery) {
      report.fail(unsupportedWarning(report.origin, `Organization discovery is not supported by '${providerId}'.`))
      return []
    }
    return takeListing(
      report,
      'Organization',
      report.take(await integration.getOrganizationsForUserResult(connectionId)),
    )
  })
}

export function listProjects(
  context: ReadContext,
  options: DiscoveryOptions & { org?: string } = {},
): Promise<ReadAnswer<ProjectRow>> {
  const { org } = options
  // Limits a read of every provider to trackers and Azure, so other git hosts aren't even opened.
  const everyId = integrationIds.filter((id) => isTrackerIntegration(id) || isAzureIntegration(id))
  return readProviders<ProjectRow>(context, options, everyId, async (integration, report) => {
    const { providerId, connectionId } = report.origin
    if (!isTracker(integration)) {
      // A host without projects gives an empty list and no warning, unlike `listOrgs`, which
      // reports that discovery is unsupported.
      if (!isGitHost(integration) || !integration.supportsProjectDiscovery) return []
      return takeListing(report, 'Project', report.take(await integration.getProjectsForOrgResult(org, connectionId)))
    }
    const everyResource = report.take(await integration.getResourcesForUserResultCore(connectionId)) ?? []
    // Narrowed before the projects are requested, so those of other resources are never fetched.
    // If nothing matches `org`, the answer is empty without a further request.
    const resources = everyResource.filter((resource) => matchesSelector(resource, org))
    if (resources.length === 0) return []
    const projects = report.take(await integration.getProjectsForResourcesWithMetadataResult(resources, connectionId))
    return takeListing(report, 'Project', projects).map(({ id, key, name, url, resourceId, resourceName }) => {
      // A project names its resource only by id; the whole resource is attached here for the
      // caller.
      const resource = resources.find((candidate) => candidate.id === resourceId)
      return { id, providerId, key, name, url, org: resourceName, resource }
    })
  })
}

export const isLinear = (integration: IntegrationBase): integration is LinearIntegration => integration.id === 'linear'

/**
 * The empty list of ids is never used, because the provider id is fixed. `forceSync` is used
 * twice: for opening the connection, and as `fresh` for the projects.
 */
export function listLinearProjects(context: ReadContext, options: Pick<ReadTarget, 'connectionId' | 'forceSync'> = {}) {
  return readProviders<LinearProjectRow>(
    context,
    { ...options, providerId: 'linear' },
    [],
    async (integration, report) => {
      if (!isLinear(integration)) return []
      const projects = report.take(
        await integration.getWorkspaceProjectsResult(options.connectionId, { fresh: options.forceSync }),
      )
      return takeListing(report, 'Project', projects).map((project) => ({ ...project, providerId: 'linear' }))
    },
  )
}

export async function getCurrentAccount(
  context: ReadContext,
  target: ReadTarget,
): Promise<Omit<ReadAnswer<never>, 'items'> & { account?: Account }> {
  const { integration, report } = await openRead(context, target, true)
  const { origin, warnings } = report
  if (integration) {
    // A rejection is turned into a settled error, so that `report.take` can record it as a warning
    // instead of letting it reach the caller.
    const settled = await integration.getCurrentAccount({ connectionId: target.connectionId }).then(
      (value) => ({ value }),
      (error: unknown) => ({ error: toError(error) }),
    )
    const account = report.take(settled)
    if (account) return { account, warnings }
    // Neither an account nor an error means that nobody is connected. An existing warning already
    // gives the reason, so no second one is added. `warnings` was taken from the report before the
    // read, so the report has to append to that same array.
    if (warnings.length === 0) report.fail(notConnectedWarning(origin))
  }
  return { warnings, fetchFailed: true }
}
