import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { trackerProjectPrefix } from '#common/onboarding/candidates.ts'
import { isTrackerProvider } from '#common/providers/provider-ids.ts'
import type { LaunchLink, LaunchTaskInput } from '#common/tasks/launch.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { findSettingText, type StoredSetting } from '#ui/foundation/settings/app-settings.ts'

/**
 * The setting that remembers in which repositories a tracker's project is worked on. The project is the first part of a
 * key such as `SHOP-12`; undefined for trackers without such keys.
 */
export function trackerProjectKey({ identifier, providerId, url }: LaunchLink): string | undefined {
  const project = /^([A-Z]\w*)-\d+$/i.exec(identifier ?? '')?.[1]
  const address = URL.parse(url)
  if (!project || !address || !isTrackerProvider(providerId)) return undefined
  // All workspaces of Linear share one host, so the key names the workspace too.
  const workspace = providerId === 'linear' ? `/${address.pathname.split('/')[1]}` : ''
  return `${trackerProjectPrefix}${providerId}:${address.host}${workspace}:${project.toUpperCase()}`
}

/** Remembers the repositories of a launched task for the next issue of the same project. */
export function rememberTrackerProjects(
  app: BackendClient['app'],
  { issueLink, links = [], repos }: LaunchTaskInput,
): void {
  const repoIds = repos.map(({ repoId }) => repoId)
  const keys = new Set([issueLink, ...links].flatMap((link) => (link && trackerProjectKey(link)) ?? []))
  if (repoIds.length === 0 || keys.size === 0) return
  const merges = [...keys].map((key) => ({ key, repoIds }))
  logFailure('remembering the repositories of a project', app.rememberTrackerProjectRepos(merges))
}

/** The repository that was last chosen for this issue's project, if it is still there. */
export function findRememberedRepo<Repo extends { id: string }>(
  link: LaunchLink,
  settings: readonly StoredSetting[],
  repos: readonly Repo[],
): Repo | undefined {
  const key = trackerProjectKey(link)
  const uses = key && parseJson(findSettingText(settings, key) ?? '')
  if (!Array.isArray(uses)) return undefined
  return uses.flatMap((use) => repos.find(({ id }) => id === textOf(recordOf(use)?.repoId)) ?? [])[0]
}
