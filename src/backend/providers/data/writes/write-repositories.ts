/*
 * Lists repositories through one named connection and gives up the result if that connection or
 * its credential changes along the way.
 */
import type { RepoList } from '#common/providers/read-answers.ts'
import { requireConnections, type ConnectionAccess } from '../connections/access.ts'
import { toProviderWarnings } from '../records/warnings.ts'

type WriteRepositories = Pick<RepoList, 'repos' | 'warnings' | 'fetchFailed'>

/**
 * `fetchFailed` sets this apart from a connection that has no repositories.
 */
const unread: WriteRepositories = { repos: [], warnings: [], fetchFailed: true }

/** Lists the repositories of one GitHub connection, even if lists are normally read through another one. */
export async function listIssueWriteRepositories(
  access: ConnectionAccess,
  givenId: string,
): Promise<WriteRepositories> {
  const connectionId = givenId.trim()
  // The watch starts before the first await, so a change during either request is noticed.
  const isCredentialCurrent = access.watchCredential()
  const isCurrent = () =>
    isCredentialCurrent() &&
    access.catalogue.listedConnections('github').some(({ tokenId }) => tokenId === connectionId)
  await requireConnections(access, 'github')
  if (!isCurrent()) return unread
  const { items, warnings, fetchFailed } = await access.manager.listRepos({ providerId: 'github', connectionId })
  // Checked again because the list may have been read with a session that has since been replaced.
  if (!isCurrent()) return unread
  const repos = items.map(({ id, namespace: owner, name: repo, webUrl, defaultBranch, isFork, isArchived }) => ({
    providerId: 'github' as const,
    id,
    owner,
    repo,
    url: webUrl ?? undefined,
    defaultBranch: defaultBranch?.name,
    isFork,
    isArchived,
  }))
  // `fetchFailed` is left out unless the fetch failed; `repos` may still hold items then.
  return { repos, warnings: toProviderWarnings(warnings), ...(fetchFailed && { fetchFailed }) }
}
