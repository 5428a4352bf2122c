/*
 * Gathers what the listing needs from the machine: home and temporary folders, the clock, file
 * times, the folder scan and the guess at where repositories go. The home folder is read once,
 * when the context is made, while default roots, settings and the time are asked for on each call.
 * Tests can spread the object and replace single members.
 */
import { realpath, stat } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { dirname } from 'node:path'
import { textOf } from '#common/json/read.ts'
import type { RepositoriesFolderGuess } from '#common/onboarding/candidates.ts'
import { settings } from '#contract/settings/values.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { expandHome, type DefaultRoots } from '#backend/repos/catalog/default-roots.ts'
import { discoverRepositories, type DiscoveryOptions } from '#backend/repos/catalog/discover-repositories.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'
import { readQuillmereRepoSources } from './recorded-repositories.ts'
import { detectRepositoriesFolder } from './repositories-folder.ts'

interface ContextParts {
  db: AppDatabase
  git: Pick<DefaultRoots, 'repositoriesGetDefaultRoot' | 'tasksGetDefaultRoot' | 'worktreeGetDefaultRoot'>
  logger: ScopedLogger
}

/** What the offering of repositories knows of this machine. */
export function createOnboardingContext({ db, git, logger }: ContextParts) {
  const home = homedir()
  return {
    db,
    logger,
    home,
    tempDirs: [...new Set([tmpdir(), '/tmp', '/private/tmp'])],
    readQuillmereRepoSources,
    /**
     * Finds the repositories in a folder by their real paths, as the catalogue has them: the folder may be reached
     * through a link.
     */
    scanFolder: async (folder: string, options?: DiscoveryOptions) =>
      discoverRepositories(await realpath(folder), options),
    /** The checkout that Orvane runs from, where it was started from its source. */
    programFolder: import.meta.dirname,
    orvaneRoots: () => [git.tasksGetDefaultRoot(), git.worktreeGetDefaultRoot()],
    now: () => Date.now(),
    // A path that can't be read has no time instead of failing, so the listing can still show it,
    // sorted as the oldest.
    stat: (path: string): Promise<number | null> =>
      stat(path).then(
        ({ mtimeMs }) => mtimeMs,
        () => null,
      ),
    // Uses no receiver, so callers may take it out of the context by destructuring. The call
    // inside reaches the imported function of the same name, not this method.
    detectRepositoriesFolder(this: void, candidateRepoRoots: readonly string[]): RepositoriesFolderGuess {
      const stored = textOf(db.getSettingParsed(settings['defaults.repositories-root'].key))?.trim()
      return detectRepositoriesFolder({
        storedSetting: stored && expandHome(stored),
        computedDefault: git.repositoriesGetDefaultRoot(),
        candidateRepoRoots,
        home,
        platform: process.platform,
        env: process.env,
        readText,
        // Compares with the folder around each repository: for one at /w/x/cart that is /w/x, so
        // the repository itself isn't taken for a parent.
        isRepoParent: (path) =>
          candidateRepoRoots.some((root) => holdsLocation(locationKey(path), locationKey(dirname(root)))),
      })
    },
  }
}

/**
 * Derived from the factory, so a member added there becomes part of what each user of the context
 * can ask for.
 */
export type OnboardingContext = ReturnType<typeof createOnboardingContext>

/**
 * Any failure counts as no text, since a file of another program that is absent or unreadable is
 * merely one hint less.
 */
function readText(path: string): string | null {
  try {
    return readOutsideTextSync(path)
  } catch {
    return null
  }
}
