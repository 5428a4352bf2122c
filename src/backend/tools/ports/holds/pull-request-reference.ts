import { linkUrlKey, parseItemLink } from '#common/providers/addresses/link-keys.ts'
import type { WatchablePullRequest } from '#common/tasks/pr-watch.ts'
import { pullRequestLabel } from '#backend/tasks/watches/watch-texts.ts'
import { ambiguousName } from '#backend/tools/server/refusals.ts'

export const describePullRequests = (pullRequests: readonly WatchablePullRequest[]): string =>
  pullRequests.map((one) => (one.identifier ? `${pullRequestLabel(one)} (${one.url})` : one.url)).join(', ')

function isNamedBy({ url, identifier }: WatchablePullRequest, reference: string): boolean {
  const [, repository, number] = /^(?:(\S+)#|(?:pr\s*)?#?)(\d+)$/i.exec(reference) ?? []
  if (!number) return linkUrlKey(url, 'pr') === linkUrlKey(reference, 'pr')
  const { owner, repo } = parseItemLink(url) ?? parseItemLink(url, 'githubEnterprise') ?? {}
  return (
    identifier === number && (!repository || `/${owner}/${repo}`.toLowerCase().endsWith(`/${repository.toLowerCase()}`))
  )
}

/**
 * The pull request that an agent names by its address, by `12`, `#12` or `owner/repo#12`. Without a reference, it is
 * the only one. When several fit, the call is refused, with `things` as the word for them.
 */
export function selectPullRequest<PullRequest extends WatchablePullRequest>(
  pullRequests: readonly PullRequest[],
  reference: string | undefined,
  { things, argument }: { things: string; argument: string },
): PullRequest | undefined {
  const text = reference?.trim() ?? ''
  const matches = pullRequests.filter((pullRequest) => !text || isNamedBy(pullRequest, text))
  if (matches.length < 2) return matches[0]
  const candidates = matches.map((match) => ({ id: match.url, detail: pullRequestLabel(match) }))
  throw ambiguousName(things, text, candidates, argument)
}
