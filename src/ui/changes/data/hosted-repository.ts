import { useQuery } from '@tanstack/react-query'
import { comparePageUrl, findHostedRepository, type HostedRepository } from '#common/providers/addresses/host-pages.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useProvidersQuery } from '#ui/providers/data/providers-query.ts'
import { useSyncDetect } from './sync-reads.ts'
import { useWorktreeStatus, type TargetComparison } from './worktree-git-state.ts'

/** Where a git host shows the repository of a checkout; nothing while that isn't known. */
export function useHostedRepository(repoPath: string): HostedRepository | undefined {
  const { git } = useBackendClient()
  const { data: providers = [] } = useProvidersQuery()
  const { data: remotes = [] } = useQuery({
    queryKey: queryKeys.gitRemotes(repoPath),
    queryFn: () => git.listRemotes(repoPath),
    enabled: repoPath !== '',
  })
  return findHostedRepository(remotes, providers)
}

/** What a worktree lacks of its merge target, and where its git host shows both side by side. */
export function useTargetComparison(path: string): TargetComparison | undefined {
  const { data: detection } = useSyncDetect(path)
  const status = useWorktreeStatus(path)
  const hosted = useHostedRepository(path)
  const { target, behind = 0 } = detection ?? {}
  if (!target) return undefined
  const remote = target.split('/', 1)[0]!
  // The host can compare only what it has.
  const published = status && !status.detached && !status.upstreamMissing ? status.upstream : null
  const head = published?.startsWith(`${remote}/`) && published !== target ? published : undefined
  return {
    target,
    behind,
    ...(hosted &&
      head && {
        compare: {
          providerId: hosted.providerId,
          url: comparePageUrl(hosted, head.slice(remote.length + 1), target.slice(remote.length + 1)),
        },
      }),
  }
}
