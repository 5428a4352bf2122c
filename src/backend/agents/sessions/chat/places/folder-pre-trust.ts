import type { AppDatabase } from '#backend/storage/app-database.ts'

type Place = { path: string; trusted: boolean }

/** Tells which folders an agent may be told to trust without asking the user, because they are trusted in Orvane. */
export interface FolderPreTrust {
  preTrusts(path: string): boolean
  /** Whether a change of these lists has changed what is trusted since somebody last asked. */
  changedBy(lists: { repos?: readonly Place[]; fsResources?: readonly Place[] }): boolean
}

export function createFolderPreTrust({
  db,
  isPathMarkedTrusted,
}: {
  db: Pick<AppDatabase, 'getRepos' | 'listFsResources'>
  /** Whether the user trusts what lies at a path. */
  isPathMarkedTrusted: (path: string) => boolean
}): FolderPreTrust {
  let known: string | undefined
  const signatureOf = (repos: readonly Place[] = db.getRepos(), resources: readonly Place[] = db.listFsResources()) => {
    const trusted = [...repos, ...resources].filter((place) => place.trusted)
    return JSON.stringify(trusted.map(({ path }) => path).sort())
  }

  return {
    preTrusts(path) {
      known ??= signatureOf()
      return isPathMarkedTrusted(path)
    },
    changedBy({ repos, fsResources }) {
      if (known === undefined || !(repos || fsResources)) return false
      const signature = signatureOf(repos, fsResources)
      const hasChanged = signature !== known
      known = signature
      return hasChanged
    },
  }
}
