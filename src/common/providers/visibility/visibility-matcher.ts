/*
 * Answers whether the lists of hidden names cover an organization, repository, project, pull
 * request or issue. Each question passes through `matcherFor`, which works out the installation
 * that the item belongs to and hands back the matcher for that provider and installation; that
 * matcher gives the answer. The scopes are normalized once, at creation, while matchers are built
 * at the first question that needs them and then shared by later ones.
 */
import { installationKey, type ConnectionAddress } from '../addresses/base-urls.ts'
import { installationBaseUrlForItem, type ItemLocation } from '../addresses/item-installation.ts'
import { isSelfHostedProvider, type ProviderId } from '../provider-ids.ts'
import {
  createHiddenScopeMatcher,
  type HiddenScopeMatcher,
  type VisibleProject,
  type VisibleRepository,
} from './hidden-scope-matcher.ts'
import type { KnownProject } from './issue-projects.ts'
import {
  isEmptyVisibilityScope,
  joinVisibilityLists,
  normalizeVisibilityScope,
  type VisibilityScope,
} from './visibility-scope.ts'

export type HiddenScopes = Partial<Record<ProviderId, VisibilityScope>>

export interface VisibilityMatcher extends Pick<HiddenScopeMatcher, 'hidesPullRequest' | 'hidesIssue' | 'holdsIssue'> {
  /** Nothing is hidden anywhere. */
  readonly empty: boolean
  hidesOrg(providerId: ProviderId, org: string, item?: ItemLocation): boolean
  hidesRepo(providerId: ProviderId, owner: string | undefined, repo: string | undefined, item?: ItemLocation): boolean
  hidesProviderRepo(repository: VisibleRepository & ItemLocation): boolean
  hidesProject(project: VisibleProject & ItemLocation): boolean
}

/** Tells whether the person has hidden an item. Build a new one when any of its arguments changes. */
export function createVisibilityMatcher(
  hidden: HiddenScopes,
  knownProjects: readonly KnownProject[] = [],
  providers: readonly { id: ProviderId; connections: readonly ConnectionAddress[] }[] = [],
): VisibilityMatcher {
  // Normalizing with the provider's id turns the base URLs of the installations into the keys that
  // `matcherFor` compares with `===`.
  const scopes = new Map(
    Object.entries(hidden).map(([providerId, scope]) => [providerId, normalizeVisibilityScope(scope, providerId)]),
  )
  const matchers = new Map<string, HiddenScopeMatcher>()

  function matcherFor(providerId: ProviderId, item: ItemLocation = {}): HiddenScopeMatcher {
    const scope = scopes.get(providerId)
    const installations = isSelfHostedProvider(providerId) ? Object.entries(scope?.installations ?? {}) : []
    // An installation that is hidden from still places its items when it is no longer connected.
    const connections = [
      ...(providers.find(({ id }) => id === providerId)?.connections ?? []),
      ...installations.map(([baseUrl]) => ({ baseUrl })),
    ]
    // Stays undefined for a provider without a scope, so all its items share one matcher that
    // hides by empty lists.
    const installation = scope && installationBaseUrlForItem(providerId, item, connections)
    const key = JSON.stringify([providerId, installation ?? null])
    const known = matchers.get(key)
    if (known) return known

    // The lists of an installation count only for its own items. When the installation can't be
    // told, those of all installations count, so a name hidden at one of them is then hidden
    // everywhere.
    const applying = installations
      .filter(([baseUrl]) => !installation || baseUrl === installation)
      .map(([, lists]) => lists)
    // A known project is left out only when it surely belongs elsewhere: with no installation
    // found, or no base URL of its own, it stays.
    const projects = knownProjects.filter(
      ({ baseUrl }) => !installation || !baseUrl || installationKey(providerId, baseUrl) === installation,
    )
    // The general lists of the provider apply at each installation, beside the installation's own.
    // Joining drops the `installations` member, so the matcher gets flat lists.
    const matcher = createHiddenScopeMatcher(
      scope ? { [providerId]: joinVisibilityLists([scope, ...applying]) } : {},
      projects,
      installation,
    )
    matchers.set(key, matcher)
    return matcher
  }

  return {
    empty: [...scopes.values()].every(isEmptyVisibilityScope),
    hidesOrg: (providerId, org, item) => matcherFor(providerId, item).hidesOrg(providerId, org),
    hidesRepo: (providerId, owner, repo, item) => matcherFor(providerId, item).hidesRepo(providerId, owner, repo),
    hidesProviderRepo: (repository) => matcherFor(repository.providerId, repository).hidesProviderRepo(repository),
    hidesProject: (project) => matcherFor(project.providerId, project).hidesProject(project),
    hidesPullRequest: (entry) => matcherFor(entry.providerId, entry.pullRequest).hidesPullRequest(entry),
    hidesIssue: (entry) => matcherFor(entry.providerId, entry.issue).hidesIssue(entry),
    holdsIssue: (entry) => matcherFor(entry.providerId, entry.issue).holdsIssue(entry),
  }
}
