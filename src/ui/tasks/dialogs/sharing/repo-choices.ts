/*
 * Preselects, for each repository of a snapshot, one the person already has. Remote addresses on
 * both sides are reduced to the same kind of key and compared; whatever finds no match starts as
 * unmapped.
 */
import type { RepoRemote } from '#common/git/network.ts'
import { repoNameFromRemote } from '#common/repositories/remote-name.ts'
import type { SharedRepository } from '#common/sharing/task-share.ts'

/** The choice to leave a repository out. */
export const unmapped = ''
export const cloneChoice = 'clone'

interface KnownRepository {
  id: string
  remotes: readonly RepoRemote[]
}

const noRules = { isAzureDevOpsHost: () => false, azureRemotePathSegments: (_: string, segments: string[]) => segments }

function addressKey(url: string): string | undefined {
  const { host, owner, name } = repoNameFromRemote(url, noRules)
  return host && [host, owner, name].join('/').toLowerCase()
}

/** Finds the person's own copy of each repository of the snapshot, by its remote. */
export function initialRepoChoices(
  shared: readonly SharedRepository[],
  known: readonly KnownRepository[],
): Record<string, string> {
  // A Map keeps the last entry for a duplicate key, so the reversal lets the first known
  // repository win.
  const owners = new Map(
    known.flatMap(({ id, remotes }) => remotes.map(({ url }) => [addressKey(url), id] as const)).toReversed(),
  )
  return Object.fromEntries(
    shared.map(({ key, remoteUrl }) => {
      const address = remoteUrl === null ? undefined : addressKey(remoteUrl)
      return [key, (address !== undefined && owners.get(address)) || unmapped]
    }),
  )
}
