import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import type { StoredSetting } from '#ui/foundation/settings/app-settings.ts'
import { findRememberedRepo } from '#ui/tasks/launch/links/tracker-project.ts'
import { launchFactsOf, placeOfItem, resolveItemRepository } from '#ui/tasks/actions/item-place.ts'
import type { DashboardItem } from '../model/items.ts'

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
  return {
    links: issueLink ? [issueLink, ...links] : links,
    ...(repo && { repos: [placeOfItem(item, repo)] }),
    ...(place.kind === 'clone' && { pendingClones: [{ url: place.url }] }),
  }
}
