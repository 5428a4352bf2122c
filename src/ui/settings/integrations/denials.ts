/*
 * Turns provider warnings into notices about refused access and puts them into words. Warnings
 * classified as 'scopeDenied' are merged in a map: those about a repository by its owner, the
 * others by scope and reason. The reason stored in a notice then decides which text denialMessage
 * picks.
 */
import { classifyProviderWarning, type ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** An organization or repository that has refused access. */
export interface DenialNotice {
  /**
   * Unique within one list, as it is the key of the map too.
   */
  key: string
  providerId: ProviderId
  isGitHub: boolean
  reason: string | undefined
  /** The organization, or the owner of the repositories. */
  scope: string
  /**
   * Sorted, without names that differ only in case, and empty where the notice isn't about an
   * owner's repositories.
   */
  repos: readonly string[]
  remedyUrl: string | undefined
}

const isGitHubProvider = (providerId: ProviderId) => providerId === 'github' || providerId === 'githubEnterprise'

/** Repositories of one owner share a notice, however their names are written. */
export function listDenialNotices(
  warnings: readonly ProviderWarning[],
  nameOfOrg: (providerId: ProviderId, id: string) => string | undefined = () => undefined,
): DenialNotice[] {
  // A map keeps the place of a key that is set again, so notices stand in the order of their first
  // warnings.
  const notices = new Map<string, DenialNotice>()
  for (const { cause, providerId, scope } of warnings.filter(
    (each) => classifyProviderWarning(each) === 'scopeDenied',
  )) {
    // Groups nest on GitLab, so an owner can hold slashes.
    const [, owner, repo] = /^(.+)\/([^/]+)$/.exec(scope?.repositoryId ?? '') ?? []
    // The first group is greedy: 'acme/web/app' gives the owner 'acme/web' and the repository
    // 'app'. An id without a slash gives neither and is handled further down.
    if (owner && repo) {
      const key = `${providerId} ${owner.toLowerCase()}`
      // The first spelling wins. 'Org/b', 'org/A' and 'ORG/a' end as the scope 'Org' with A and b.
      const known = notices.get(key)
      const isListed = known?.repos.some((name) => name.toLowerCase() === repo.toLowerCase())
      notices.set(key, {
        key,
        providerId,
        isGitHub: true,
        reason: 'oauth-app-not-allowed',
        scope: known?.scope ?? owner,
        repos: [...(known?.repos ?? []), ...(isListed ? [] : [repo])].toSorted((a, b) => a.localeCompare(b)),
        remedyUrl: known?.remedyUrl ?? cause?.remedyUrl,
      })
      continue
    }
    const id = scope?.resourceId ?? scope?.projectId ?? scope?.repositoryId ?? ''
    // One scope refused for two reasons gets two notices, while a repeat with the same reason
    // replaces the earlier one.
    const key = `${providerId} ${id} ${cause?.reason}`
    notices.set(key, {
      key,
      providerId,
      isGitHub: isGitHubProvider(providerId),
      reason: cause?.reason,
      scope: nameOfOrg(providerId, id) ?? id,
      repos: [],
      remedyUrl: cause?.remedyUrl,
    })
  }
  return [...notices.values()]
}

export function denialMessage(t: Translator, { isGitHub, reason, repos, scope: org }: DenialNotice): string {
  if (reason === 'access-denied') return t('settings.providers.scopeDenied.accessDenied', { org })
  if (reason === 'conditional-access') return t('settings.providers.scopeDenied.conditionalAccess', { org })
  // Also catches a missing reason. Below this line only 'oauth-app-not-allowed' is left.
  if (reason !== 'oauth-app-not-allowed') return t('settings.providers.scopeDenied.unknown', { org })
  if (!isGitHub) return t('settings.providers.scopeDenied.oauthAppNotAllowed', { org })
  return repos.length > 0
    ? t('settings.providers.scopeDenied.githubOAuthAppRestrictedRepos', { org, repos: repos.join(', ') })
    : t('settings.providers.scopeDenied.githubOAuthAppRestricted', { org })
}
