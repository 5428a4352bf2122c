/*
 * Lists all issues a person can see, page by page and across all connected providers.
 * Organizations, repositories and the visibility settings are loaded first; from them come the
 * slots, which are single sources that are paged side by side. readSlotPages reads these and
 * merges their rows, and the result is joined with the warnings and coverage of the organization
 * listings. Organizations that are slow to load don't hold up the page: their provider then
 * contributes only the person's own issues, and the list stays open for more.
 */
import {
  hasIssues,
  isGitHostProvider,
  isGitHubProvider,
  isGitLabProvider,
  isProjectScopedProvider,
  type ProviderId,
} from '#common/providers/provider-ids.ts'
import type { AllVisibleIssuePage, OrgList } from '#common/providers/read-answers.ts'
import type { PagingRequest } from '#common/providers/read-requests.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import type { VisibilityMatcher } from '#common/providers/visibility/visibility-matcher.ts'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { pagePatienceMs } from '#common/async/patient-reads.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import { toIssueRows } from '../records/issue-rows.ts'
import { withCoverage } from '../records/list-coverage.ts'
import { issueKind } from '../records/row-kinds.ts'
import { createPatientSlotReads } from '../search/patient-slot-reads.ts'
import { listsOwnIssues } from '../search/repository-kinds.ts'
import {
  buildRepositorySlots,
  readSlotPages,
  slotOfTarget,
  type Slot,
  type SlotPosition,
} from '../search/slot-pages.ts'
import { findViewer, type BackendCore } from './core.ts'
import type { ItemPages } from './item-pages.ts'
import { scopeOf, targetKey, type ConnectionTarget } from './read-targets.ts'
import type { ConnectionGroup } from './repo-connections.ts'
import { failedRowPage, joinAnswers, nameRows, staleRowPage, toRowPage } from './row-pages.ts'

export interface AllVisibleNeighbours {
  /**
   * Lists the organizations of a provider. The answer is cached, so that every page of the list is read with the same
   * ones.
   */
  listOrgsOf: (providerId: ProviderId) => Promise<OrgList>
  listOrvaneRepoConnections: () => Promise<ConnectionGroup[]>
  visibilityMatcher: () => Promise<VisibilityMatcher>
}

const hasOrgDiscovery = (id: ProviderId) => isGitHubProvider(id) || isGitLabProvider(id)

/**
 * Whether everybody's issues are read by repository. On these providers, a list of the whole account would be one of
 * the whole host.
 */
const isReadByRepositories = (id: ProviderId) => isGitHostProvider(id) && !isProjectScopedProvider(id) && hasIssues(id)

/** Lists the person's own issues, with everybody's in their organizations and in their repositories. */
export function createAllVisibleIssues(core: BackendCore, pages: ItemPages, neighbours: AllVisibleNeighbours) {
  // Outlives a single call, because reads begun for one page may matter to the next. The first
  // page of a list starts it afresh.
  const patientReads = createPatientSlotReads<ProviderIssueRow>()

  // Reads one page of issues from several organizations of a connection in a single call. A
  // failure becomes a failed page with a warning for this connection, so the other slots still
  // answer.
  function readOrgs(manager: IntegrationService, target: ConnectionTarget, orgs: string[], position: SlotPosition) {
    const read = async () => {
      const found = await manager.readIssuesAcrossOrgs({
        orgs: orgs.map((org) => ({ ...scopeOf(target), org })),
        ...position,
      })
      // The viewer is looked up only when there are rows to build, which spares an empty page that
      // step.
      const viewer = found.items.length > 0 ? await findViewer(manager, target) : undefined
      return toRowPage(target, found, await toIssueRows(found.items, target.providerId, { viewer }))
    }
    return core.gated('org issue listing', target, read, (warning) =>
      failedRowPage<ProviderIssueRow>(target, warning, position.page),
    )
  }

  return function listAllVisibleIssues({ page = 1, cursor, forceSync }: PagingRequest): Promise<AllVisibleIssuePage> {
    const start = performance.now()
    // The empty-handed answer for a request that has been overtaken; it keeps the page number
    // asked for.
    const stale = nameRows('issues', staleRowPage<ProviderIssueRow>(page))
    return core.guarded<AllVisibleIssuePage>(
      { reads: hasIssues, force: forceSync, stale },
      async ({ manager, targets, isCurrent }) => {
        if (page === 1) patientReads.reset()
        // Several connections may share a provider, but its organizations are listed once.
        const discovered = [...new Set(targets.map(({ providerId }) => providerId))].filter(hasOrgDiscovery)
        // The three reads don't depend on each other and run together. Only the organization
        // listings have a time limit; one that exceeds it yields undefined, at the same index as
        // its provider in discovered.
        const [found, groups, matcher] = await Promise.all([
          Promise.all(discovered.map((id) => waitWithTimeout(neighbours.listOrgsOf(id), pagePatienceMs))),
          neighbours.listOrvaneRepoConnections(),
          neighbours.visibilityMatcher(),
        ])
        const listings = found.filter((listing) => listing !== undefined)
        /** Providers whose organizations aren't known yet. Only the person's own issues are read there. */
        const undiscovered = new Set<ProviderId>(discovered.filter((_, index) => !found[index]))
        // Hidden organizations get no organization slot. They don't count as covering their
        // repositories either.
        const visibleOrgs = listings
          .flatMap(({ orgs }) => orgs)
          .filter((org) => !matcher.hidesOrg(org.providerId, org.name, org))
        // The base address has to match too: two connections of one provider may lead to different
        // hosts with organizations of the same name.
        const orgsOf = ({ providerId, baseUrl }: ConnectionTarget) =>
          visibleOrgs.filter((org) => org.providerId === providerId && org.baseUrl === baseUrl).map(({ name }) => name)
        // Tells whether an organization slot already reads the issues of this owner, nested groups
        // included. The closing slash keeps names apart: tools covers Tools/web, because
        // "tools/web/" begins with "tools/", but not tools-old.
        const isCovered = (target: ConnectionTarget, owner: string) =>
          orgsOf(target).some((org) => `${owner}/`.toLowerCase().startsWith(`${org}/`.toLowerCase()))

        // The person's own come first: of two rows for one issue the first stays, and only these know of mentions.
        const slots: (Slot & { orgs?: string[] })[] = [
          ...targets.filter(({ providerId }) => listsOwnIssues(providerId)).map(slotOfTarget),
          ...targets
            .map((target) => ({ slot: `orgs:${targetKey(target)}`, target, orgs: orgsOf(target) }))
            .filter(({ orgs }) => orgs.length > 0),
          ...buildRepositorySlots(
            groups.filter(({ providerId }) => isReadByRepositories(providerId) && !undiscovered.has(providerId)),
            isCovered,
          ),
        ]
        const patiently = patientReads.forPage(isCurrent)
        const read = await readSlotPages(slots, { page, cursor }, issueKind.keyOf, (slot, position, isRetry) => {
          const { target, orgs, repos } = slot
          // Repository slots ask for everybody's issues. A slot of a whole account does so only
          // where that isn't a list of the entire host; elsewhere it is limited to the person's
          // own. Organization slots don't use this value.
          const includeAllAssignees = repos !== undefined || !isReadByRepositories(target.providerId)
          // The read is passed as a function, so that patiently decides whether to start it for
          // this slot and position.
          return patiently(slot, position, () =>
            orgs
              ? readOrgs(manager, target, orgs, position)
              : pages.readIssues(manager, slot, position, { includeAllAssignees, forceSync }, isRetry),
          )
        })
        // The listings are joined in as well, so that a problem in finding organizations shows up
        // in the warnings and the coverage, even if all slots were read in full.
        const { warnings, ...coverage } = joinAnswers([read, ...listings])
        // A provider with unknown organizations may still have issues to show, so the list can't
        // be called finished although its slots have ended.
        const hasMore = read.hasMore || undiscovered.size > 0
        const answer = { ...withCoverage(read, coverage), warnings, hasMore }
        core.report('all-visible issue list', start, answer, {
          providers: targets.length,
          count: read.rows.length,
          page,
          hasMore,
        })
        // orgDiscoveryFailed stands for listings that answered with a failure. One that merely ran
        // out of time isn't in listings and shows only through hasMore.
        return {
          ...nameRows('issues', answer),
          ...(listings.some(({ fetchFailed }) => fetchFailed) && { orgDiscoveryFailed: true }),
        }
      },
    )
  }
}
