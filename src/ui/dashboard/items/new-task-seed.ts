import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import type { StoredSetting } from '#ui/foundation/settings/app-settings.ts'
import { toLauncherSeed } from '#ui/tasks/composer/launcher/launcher-seeds.ts'
import { defaultStrategyValue, workingCopyModeOf } from '#ui/tasks/composer/repo/strategy-value.ts'
import type { PendingClone, RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'
import { headChoiceOf, nameOfCloneUrl } from '#ui/work/launch/pasted-repo.ts'
import { findRememberedRepo } from '#ui/work/launch/tracker-project.ts'
import { launchFactsOf, placeOfItem, resolveItemRepository } from '#ui/work/items/item-place.ts'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'

/** What the form for a new task starts with that is about this item: its link, and where the work belongs. */
export function newTaskSeedFromItem(
  item: DashboardItem,
  state: Parameters<typeof resolveItemRepository>[1],
  settings: readonly StoredSetting[],
): LauncherSeed {
  const { issueLink, links = [] } = launchFactsOf(item)
  const place = resolveItemRepository(item, state)
  // A tracker's issue names no repository, but others of its project were worked on before.
  const repo =
    place.kind === 'local'
      ? place.repo
      : place.kind === 'ask' && issueLink
        ? findRememberedRepo(issueLink, settings, state.repos)
        : undefined
  const byDefault = defaultStrategyValue(workingCopyModeOf(settings))
  return toLauncherSeed({
    links: issueLink ? [issueLink, ...links] : links,
    ...(repo && {
      repos: [item.kind === 'pr' ? placeOfItem(item, repo) : launchStrategyFromParams(repo.id, repo.path, byDefault)],
    }),
    ...(place.kind === 'clone' && { pendingClones: [pendingCloneForItem(item, place.url, byDefault)] }),
  })
}

/** The work on a pull request goes on in its own branch. */
function pendingCloneForItem(item: DashboardItem, cloneUrl: string, byDefault: RepoStrategyValue): PendingClone {
  const { repoName } = itemRecord(item)
  const ofHead = item.kind === 'pr' ? headChoiceOf(item.pr.pullRequest) : undefined
  return { cloneUrl, name: repoName || nameOfCloneUrl(cloneUrl), config: ofHead ?? byDefault }
}
