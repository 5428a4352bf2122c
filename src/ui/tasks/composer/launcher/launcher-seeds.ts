import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { defaultBranchChoice, nameOfCloneUrl } from '#ui/work/launch/pasted-repo.ts'
import type { NewTaskSeed, PendingClone } from '#ui/work/composer/staged-resources.ts'

/** What a composer begins with, on its way through the launcher's state. That keeps more than it knows the names of. */
export const toLauncherSeed = ({ pendingClones, ...seed }: NewTaskSeed): LauncherSeed => ({
  ...seed,
  ...(pendingClones && { pendingClones: pendingClones.map(({ cloneUrl, ...clone }) => ({ ...clone, url: cloneUrl })) }),
})

export function fromLauncherSeed({ pendingClones, ...seed }: LauncherSeed): NewTaskSeed {
  const clones = pendingClones?.map(({ url, name = nameOfCloneUrl(url), owner: _owner, ...clone }): PendingClone => ({
    config: defaultBranchChoice,
    ...clone,
    name,
    cloneUrl: url,
  }))
  return { ...seed, ...(clones && { pendingClones: clones }) }
}
