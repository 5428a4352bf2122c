import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { launchFactsOf, placeOfItem, resolveItemRepository } from '#ui/tasks/actions/item-place.ts'
import type { DashboardItem } from '../model/items.ts'

/** What the form for a new task starts with that is about this item: its link, and where the work belongs. */
export function newTaskSeedFromItem(
  item: DashboardItem,
  state: Parameters<typeof resolveItemRepository>[1],
): LauncherSeed {
  const { issueLink, links = [] } = launchFactsOf(item)
  const place = resolveItemRepository(item, state)
  return {
    links: issueLink ? [issueLink, ...links] : links,
    ...(place.kind === 'local' && { repos: [placeOfItem(item, place.repo)] }),
    ...(place.kind === 'clone' && { pendingClones: [{ url: place.url }] }),
  }
}
