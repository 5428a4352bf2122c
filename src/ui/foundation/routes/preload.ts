/*
 * Works out from the hash which pages the window will need, and starts loading them side by side.
 * A name that the directory doesn't find is skipped.
 */
import type { PageDirectory } from './page-directory.ts'
import { settingsPageIds, type PageName } from './page-names.ts'
import { frameKindOf, pathOfHash, windowKindOfHash } from './window-kind.ts'

/** Fetches the code of the page that the address names, while the rest of the start goes on. */
export async function preloadCurrentRouteModule(pages: PageDirectory, hash = location.hash): Promise<void> {
  await Promise.all(pagesOf(hash).flatMap((name) => pages.find(name)?.preload() ?? []))
}

function pagesOf(hash: string): PageName[] {
  if (frameKindOf({ search: location.search, hash }) === 'launcher') return ['launcher']
  const kind = windowKindOfHash(hash)
  if (kind === 'settings') return [...settingsPagesOf(hash), 'dashboard']
  if (kind !== 'settings-window') return kind ? [kind] : []
  // This window's hash carries the settings address in its own query:
  // `#/settings-window?route=/settings/x` is read as `/settings/x`, and without a `route` it is
  // `/settings`.
  return [kind, ...settingsPagesOf(new URLSearchParams(/\?([^#]*)/.exec(hash)?.[1]).get('route') ?? '/settings')]
}

function settingsPagesOf(route: string): PageName[] {
  // An unknown page leaves just the layout to load.
  const id = settingsPageIds.find((each) => pathOfHash(route) === `/settings/${each}`)
  return id ? ['settings', `settings-${id}`] : ['settings']
}
