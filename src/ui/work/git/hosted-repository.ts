import { useQuery } from '@tanstack/react-query'
import { comparePageUrl, findHostedRepository, type HostedRepository } from '#common/providers/addresses/host-pages.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useProvidersQuery } from '../hosts/providers-query.ts'
import { useSyncDetect } from './sync-reads.ts'

/** The merge target of a worktree's branch, and where its git host shows the new commits on it. */
export interface TargetRemote {
  target: string
  /** How many commits of the target the branch lacks. */
  behind: number
  /** The git remote of the target, and the target's name there. */
  remote: string | null
  branch: string | null
  providerId: ProviderId | null
  /** The repository on the git host; for a local target the one that the repository was cloned from. */
  hosted: HostedRepository | undefined
  mergeBaseSha: string | null
  compareUrl: string | null
}

/** Null when there is no target, and until it is known. */
export function useTargetRemote(repoPath: string): TargetRemote | null {
  const { git } = useBackendClient()
  const { data: detection } = useSyncDetect(repoPath)
  const { data: providers = [] } = useProvidersQuery()
  const { data: remotes = [] } = useQuery({
    queryKey: queryKeys.gitRemotes(repoPath),
    queryFn: () => git.listRemotes(repoPath),
    enabled: repoPath !== '',
  })
  const { target, behind = 0 } = detection ?? {}
  // The name of a remote may hold slashes, too.
  const remote = remotes
    .filter(({ name }) => target?.startsWith(`${name}/`))
    .toSorted((one, other) => other.name.length - one.name.length)
    .at(0)
  const hosted = findHostedRepository(remote ? [remote] : remotes, providers)
  const { data: base } = useQuery({
    queryKey: [...queryKeys.gitMergeBaseRoot(repoPath), target ?? null],
    queryFn: () => git.mergeBase(repoPath, target ?? undefined),
    enabled: remote !== undefined && hosted !== undefined,
  })
  if (!target) return null
  const branch = remote ? target.slice(remote.name.length + 1) : null
  const mergeBaseSha = (hosted && base?.sha) || null
  return {
    target,
    behind,
    remote: remote?.name ?? null,
    branch,
    providerId: hosted?.providerId ?? null,
    hosted,
    mergeBaseSha,
    compareUrl: hosted && mergeBaseSha && branch ? comparePageUrl(hosted, mergeBaseSha, branch) : null,
  }
}
