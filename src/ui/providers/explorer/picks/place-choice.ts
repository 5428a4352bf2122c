import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { dashboardItemFromIssue, dashboardItemFromPullRequest, type DashboardItem } from '#ui/work/items/items.ts'
import { launchStrategyFromParams, type BranchChoice } from '#ui/foundation/links/launch-strategy.ts'
import { placeOfItem, resolveItemRepository } from '#ui/work/items/item-place.ts'
import { defaultBranchChoice, headChoiceOf, type LaunchRepoState } from '#ui/work/launch/pasted-repo.ts'
import type { ExplorerCandidate } from '../candidate.ts'

interface LocalRepository {
  id: string
  path: string
  name: string
}

/** Where the repository of a picked item is, or where it can be got. */
type PlaceTarget = { kind: 'local'; repo: LocalRepository } | { kind: 'clone'; cloneUrl: string; name: string }

/** A worktree that comes with a picked item. */
export interface PickPlace {
  target: PlaceTarget
  value: BranchChoice
}

export const itemOfCandidate = ({ preview }: ExplorerCandidate): DashboardItem =>
  preview.type === 'pr' ? dashboardItemFromPullRequest(preview.item, []) : dashboardItemFromIssue(preview.item, [])

export interface KnownRepositories {
  state: LaunchRepoState
  nameOf: (repoId: string) => string
}

/** Nothing for an item whose repository nothing tells, such as an issue of a tracker. */
export function matchCandidateRepo(
  candidate: ExplorerCandidate,
  { state, nameOf }: KnownRepositories,
): PlaceTarget | undefined {
  const found = resolveItemRepository(itemOfCandidate(candidate), state)
  if (found.kind === 'local') return { kind: 'local', repo: { ...found.repo, name: nameOf(found.repo.id) } }
  if (found.kind === 'ask' || state.reposLoading) return undefined
  return { kind: 'clone', cloneUrl: found.url, name: candidate.repoName ?? found.url }
}

export interface PlaceOption {
  key: string
  /** The repository, where the person has to choose it. */
  repo?: LocalRepository
  place: PickPlace
}

/** The worktrees that an item can come with. Where its repository is unknown, there is one for each that is here. */
export function placeOptions(candidate: ExplorerCandidate, repositories: KnownRepositories): PlaceOption[] {
  const target = matchCandidateRepo(candidate, repositories)
  if (!target) {
    const { state, nameOf } = repositories
    return state.repos.map(({ id, path }) => {
      const repo = { id, path, name: nameOf(id) }
      return { key: `repo:${id}`, repo, place: { target: { kind: 'local', repo }, value: defaultBranchChoice } }
    })
  }
  const { preview } = candidate
  const head = preview.type === 'pr' ? headChoiceOf(preview.item.pullRequest) : undefined
  return [
    ...(head ? [{ key: 'head', place: { target, value: head } }] : []),
    { key: 'new', place: { target, value: defaultBranchChoice } },
  ]
}

/** Two items with the same one share a worktree. */
export const placeIdentity = ({ target, value }: PickPlace): string =>
  JSON.stringify([target.kind === 'local' ? target.repo.id : target.cloneUrl, value])

/** In a repository that is here by now. A pull request's own branch remembers the pull request. */
export const placeConfig = (
  candidate: ExplorerCandidate,
  value: BranchChoice,
  repo: { id: string; path: string },
): RepoConfig =>
  value.strategy === 'pr-branch'
    ? placeOfItem(itemOfCandidate(candidate), repo)
    : launchStrategyFromParams(repo.id, repo.path, value)
