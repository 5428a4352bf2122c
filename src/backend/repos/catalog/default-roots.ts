import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { textOf } from '#common/json/read.ts'
import { isWorktreeRootTemplate } from '#common/repositories/root-template.ts'
import { workSettings } from '#contract/settings/values.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { discoverRepositories } from './discover-repositories.ts'

export const expandHome = (path: string): string => path.replace(/^~(?=$|[\\/])/, () => homedir())

/**
 * In the home folder. It isn't called `Orvane`, as whoever clones or unpacks Orvane there has that folder already: macOS and
 * Windows make no difference between upper and lower case. Tools in a worktree would then find our packages and settings
 * above it, and whoever deletes Orvane would delete all work.
 */
const workFolder = 'OrvaneWork'

/** Where clones, worktrees and the folders of tasks go. */
export function createDefaultRoots({ db }: Pick<GitServiceParts, 'db'>) {
  const chosen = (name: 'repositories' | 'worktrees' | 'tasks') =>
    expandHome(textOf(db.getSettingParsed(workSettings[`defaults.${name}-root`].key))?.trim() ?? '')

  const repositoriesGetDefaultRoot = (): string => resolve(homedir(), chosen('repositories') || 'Projects')

  return {
    repositoriesGetDefaultRoot,
    tasksGetDefaultRoot: (): string => resolve(homedir(), chosen('tasks') || join(workFolder, 'tasks')),
    /** A template for `fillWorktreeRoot`. One that is not valid counts as not set. */
    worktreeGetDefaultRoot(): string {
      const template = chosen('worktrees')
      return isWorktreeRootTemplate(template) ? template : join(homedir(), workFolder, 'worktrees', '<REPOSITORY_NAME>')
    },

    async discoverReposUnderDefaultRoot() {
      const root = repositoriesGetDefaultRoot()
      if (!isFolder(root)) return { repos: [], scannedFolder: root, nothingToScan: true }
      return { repos: await discoverRepositories(root), scannedFolder: root, nothingToScan: false }
    },
  }
}

export type DefaultRoots = ReturnType<typeof createDefaultRoots>

/** The existing folder that holds all that Orvane puts under a root, which may be a template. */
export function repoFolderForPath(path: string): { folder: string | null; removedSegments: number } {
  const marker = path.indexOf('<')
  const cut = marker < 0 ? path.length : Math.max(0, path.lastIndexOf('/', marker), path.lastIndexOf('\\', marker))
  const folder = path.slice(0, cut)
  if (!isAbsolute(folder) || !isFolder(folder)) return { folder: null, removedSegments: 0 }
  return { folder: normalizeLocation(folder), removedSegments: path.slice(cut).split(/[\\/]/).filter(Boolean).length }
}
