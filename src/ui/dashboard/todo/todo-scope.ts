import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { isProjectScopedProvider, providerNames } from '#common/providers/provider-ids.ts'
import type { ListedRepository } from '#common/providers/read-answers.ts'
import { busyAbove, busyRepositoryCap } from '#common/providers/recent-list-options.ts'
import { joinOwnerAndProject, splitOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'
import type { SkippedList } from '#ui/providers/data/lists/skipped-lists.ts'
import { defaultWindowDays } from '#ui/providers/explorer/criteria/time-window.ts'
import { addressOfItem } from '../items/todo-item.ts'

/** Which issues and pull requests are listed. */
export interface TodoScope {
  /** `related`: those that concern the person. */
  scope: 'related' | 'everything'
  windowDays: number
  /** Keys of repositories; empty for all of them. */
  repos: readonly string[]
}

/** Always the same one: the whole list is put together anew for another. */
const allRepositories: readonly string[] = []

/**
 * Fills in only what is absent: `{}` gives the related items, the default window and the shared
 * empty array.
 */
export const todoScopeOf = (search: {
  scope?: 'everything' | undefined
  repos?: readonly string[] | undefined
  days?: number | undefined
}): TodoScope => ({
  scope: search.scope ?? 'related',
  windowDays: search.days ?? defaultWindowDays,
  repos: search.repos ?? allRepositories,
})

/**
 * Returns a short visible value and a fuller accessible name. With repositories chosen, `skipped`
 * plays no part; without a choice, the name is built from `spoken`, which has messages of its own,
 * and not from the visible value.
 */
export function todoReposRow(t: Translator, chosen: readonly string[], skipped: readonly SkippedList[]) {
  if (chosen.length > 0) {
    const value = t('launcher.explorer.repos.countLabel', { count: chosen.length })
    return { value, accessibleName: t('dashboard.todo.scope.reposRowName', { value }) }
  }
  const count = skipped.length
  const spoken = count > 0 ? t('dashboard.todo.scope.reposAllButLarge', { count }) : t('dashboard.todo.scope.reposAll')
  return {
    value: count > 0 ? t('dashboard.todo.scope.reposValueAllBut', { count }) : t('dashboard.todo.scope.reposValueAll'),
    accessibleName: t('dashboard.todo.scope.reposRowName', { value: spoken }),
  }
}

export const windowText = (t: Translator, days: number): string => t('dashboard.todo.scope.days', { count: days })

/**
 * The order of the checks is the order of precedence: related items, then chosen repositories,
 * then skipped lists, then everything. The related text mentions no window.
 */
export function todoScopeDetail(t: Translator, scope: TodoScope, skipped: readonly SkippedList[]): string {
  if (scope.scope === 'related') return t('dashboard.todo.scope.relatedDetail')
  const window = windowText(t, scope.windowDays)
  if (scope.repos.length > 0) return t('dashboard.todo.scope.chosenDetail', { count: scope.repos.length, window })
  if (skipped.length > 0) return t('dashboard.todo.scope.allButDetail', { count: skipped.length, window })
  return t('dashboard.todo.scope.allDetail', { window })
}

/** Says which lists the choice of all repositories leaves out. */
export function todoAllHint(t: Translator, skipped: readonly SkippedList[]): string {
  // The first entry decides the wording, and its kind of list selects the threshold, so this
  // threshold may be shown only if the other entries are of the same kind.
  const [first, ...others] = skipped
  if (!first) return t('dashboard.todo.scope.allHintNone')
  const threshold = busyAbove[first.list].toLocaleString(t.locale)
  const isOfPullRequests = first.list === 'pullRequests'
  if (others.length === 0) {
    const key = isOfPullRequests ? 'dashboard.todo.scope.allHintOnePr' : 'dashboard.todo.scope.allHintOneIssue'
    return t(key, { repo: first.repo, threshold })
  }
  // Counts lists, not repositories: one repository whose issues and pull requests are both skipped
  // counts as 2.
  const count = skipped.length
  // Mixed kinds have no common threshold, so this message gives the number of lists alone.
  if (others.some(({ list }) => list !== first.list)) return t('dashboard.todo.scope.allHintMixed', { count })
  return t(isOfPullRequests ? 'dashboard.todo.scope.allHintPr' : 'dashboard.todo.scope.allHintIssue', {
    count,
    threshold,
  })
}

/** What becomes of one repository's long lists when somebody chooses it. */
export function hugeListWarning(t: Translator, skipped: readonly SkippedList[]): string | undefined {
  // Takes the first entry of either kind, so `skipped` should hold the lists of a single
  // repository; otherwise the counts of two could end up under one name.
  const pullRequests = skipped.find(({ list }) => list === 'pullRequests')
  const issues = skipped.find(({ list }) => list === 'issues')
  const named = pullRequests ?? issues
  if (!named) return undefined
  // A missing count becomes 0 so that both can be formatted up front; the messages for a single
  // kind leave the other count out.
  const format = (count: number | undefined) => (count ?? 0).toLocaleString(t.locale)
  const common = { repo: named.repo, listed: format(busyRepositoryCap), provider: providerNames[named.providerId] }
  const [prCount, issueCount] = [format(pullRequests?.openCount), format(issues?.openCount)]
  if (pullRequests && issues) return t('dashboard.todo.scope.hugeWarningBoth', { ...common, prCount, issueCount })
  return issues
    ? t('dashboard.todo.scope.hugeWarningIssue', { ...common, issueCount })
    : t('dashboard.todo.scope.hugeWarningPr', { ...common, prCount })
}

/**
 * Owner `Acme`, project `Web` and name `App` give `acme/web/app`.
 */
const keyOf = (owner: string, project: string | undefined, name: string) =>
  `${joinOwnerAndProject(owner, project)}/${name}`.toLowerCase()

/** Under which the lists of repositories know the one in which an item lies. */
export function todoRepoKey(item: DashboardItem): string | undefined {
  const { provider } = item
  const { repoOwner = '', repoName = '' } = itemRecord(item)
  const [owner, name] = [repoOwner.trim(), repoName.trim()]
  // The item's link is parsed only if its record may not suffice: the owner or name is blank after
  // trimming, or the provider has projects and the owner may lack one.
  const readsUrl = isProjectScopedProvider(provider) || !owner || !name
  const address = readsUrl ? parseItemLink(addressOfItem(item), provider) : undefined
  if (owner && name) {
    // A project named in the owner wins over the one in the link, so `Acme/Web` with `App` needs
    // nothing from the link.
    const { org, project } = isProjectScopedProvider(provider) ? splitOwnerAndProject(owner) : { org: owner }
    return keyOf(org, project ?? address?.project, name)
  }
  return address?.owner && address.repo ? keyOf(address.owner, address.project, address.repo) : undefined
}

/** Some items name a repository without its project. As long as that means one repository alone, it is found. */
export function repoKeyResolver(entries: readonly Pick<ListedRepository, 'key' | 'providerId'>[]) {
  // Complete keys are kept apart from the aliases, so that a complete key is recognised before a
  // shortened one is tried.
  const known = new Set(entries.map(({ key }) => key.toLowerCase()))
  const aliases = new Map<string, string | undefined>()
  for (const { key, providerId } of entries) {
    if (!isProjectScopedProvider(providerId)) continue
    const parts = key.toLowerCase().split('/')
    const name = parts.pop()
    // Fewer than two parts before the name means that the key has no project to leave out.
    if (parts.length < 2) continue
    // `acme/web/app` loses its middle part and gets the alias `acme/app`.
    const alias = `${parts.slice(0, -1).join('/')}/${name}`
    // A second, different key under one alias sets the value to undefined but keeps the entry, so
    // a third cannot claim the alias either. The same key listed twice stays resolvable.
    aliases.set(alias, aliases.has(alias) && aliases.get(alias) !== key ? undefined : key)
  }
  return (key: string): string => {
    const own = key.toLowerCase()
    // An ambiguous alias and an unknown key both come back as they were asked for, in lower case.
    return known.has(own) ? own : (aliases.get(own) ?? own)
  }
}
