import { basename, dirname, isAbsolute, join, parse } from 'node:path'
import { parse as parseJsonc } from 'jsonc-parser'
import { recordOf, textOf } from '#common/json/read.ts'
import type { RepositoriesFolderGuess } from '#common/onboarding/candidates.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

export interface RepositoriesFolderInputs {
  /** The place of new repositories that the person has set. */
  storedSetting: string | undefined
  computedDefault: string
  candidateRepoRoots: readonly string[]
  home: string
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  /** Reads a file; null when it can't be read. */
  readText: (path: string) => string | null
  isRepoParent: (path: string) => boolean
}

/** Names of folders in which people keep their repositories, below their home folder. */
const conventionalNames = ['code', 'projects', 'src', 'dev', 'work', 'repos', 'git', 'Developer', 'source/repos']

export const conventionalFolders = (home: string): string[] => conventionalNames.map((name) => join(home, name))

/** Where the person keeps their repositories, by the first sign that tells. */
export function detectRepositoriesFolder(inputs: RepositoriesFolderInputs): RepositoriesFolderGuess {
  const { storedSetting, candidateRepoRoots, home, isRepoParent } = inputs
  if (storedSetting) return { path: storedSetting, source: 'setting' }
  const cloneDirectory = readVscodeCloneDirectory(inputs)
  if (cloneDirectory) return { path: cloneDirectory, source: 'vscode' }
  const parent = commonParent(candidateRepoRoots, home)
  if (parent) return { path: parent, source: 'commonParent' }
  const conventional = conventionalFolders(home).find(isRepoParent)
  if (conventional) return { path: conventional, source: 'conventional' }
  return { path: inputs.computedDefault, source: 'default' }
}

/**
 * The deepest folder that holds all repositories. There is none for somebody who has them all over their home folder.
 */
function commonParent(repoRoots: readonly string[], home: string): string | undefined {
  const [first, ...others] = repoRoots.map((root) => dirname(root))
  if (first === undefined) return undefined
  let folder = first
  const holdsAll = () => others.every((other) => holdsLocation(locationKey(folder), locationKey(other)))
  while (!holdsAll() && folder !== dirname(folder)) folder = dirname(folder)
  const isTooWide = folder === parse(folder).root || holdsLocation(locationKey(folder), locationKey(home))
  return isTooWide || basename(folder) === '' ? undefined : folder
}

type CloneDirectoryInputs = Pick<RepositoriesFolderInputs, 'home' | 'platform' | 'env' | 'readText'>

/** The folder into which Visual Studio Code clones, if the person has chosen one. */
export function readVscodeCloneDirectory(inputs: CloneDirectoryInputs): string | undefined {
  const text = inputs.readText(vscodeSettingsPath(inputs))
  const chosen = text === null ? undefined : textOf(recordOf(parseJsonc(text))?.['git.defaultCloneDirectory'])
  if (!chosen?.trim()) return undefined
  const path = /^~(?=$|[\\/])/.test(chosen) ? join(inputs.home, chosen.slice(1)) : chosen
  return isAbsolute(path) ? path : undefined
}

function vscodeSettingsPath({ home, platform, env }: CloneDirectoryInputs): string {
  const base =
    platform === 'darwin'
      ? join(home, 'Library', 'Application Support')
      : platform === 'win32'
        ? env.APPDATA || join(home, 'AppData', 'Roaming')
        : env.XDG_CONFIG_HOME || join(home, '.config')
  return join(base, 'Code', 'User', 'settings.json')
}
