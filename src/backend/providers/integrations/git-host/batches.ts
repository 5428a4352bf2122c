/*
 * Turns batched reads of pull requests into settled items, so that a failed chunk spoils just its
 * own targets. One function groups targets by repository and puts each answer back at its target's
 * position. The other joins the numbers found for many branches into one list, resolves that once
 * and cuts the answers up again by position, so its resolver must keep the order and length of its
 * input.
 */
import { ChunkIterator } from '#common/collections/iterators.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import type { BranchPullRequests } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import type { ItemCoordinate, RepositoryCoordinate } from './hook-types.ts'

/**
 * Reads targets in groups of one repository each, and answers one settled item per target. `readChunk` answers the
 * values of its targets by number; a target that it leaves out does not exist.
 */
export async function readPullRequestsBatched<Target extends ItemCoordinate, Raw, Value>(
  targets: readonly Target[],
  chunkSize: number,
  readChunk: (repository: RepositoryCoordinate, numbers: number[]) => Promise<ReadonlyMap<number, Raw | undefined>>,
  map: (raw: Raw, target: Target) => Value,
): Promise<SettledItem<Value>[]> {
  const placed = targets.map((target, index) => ({ target, index }))
  // As JSON, owner 'a/b' with repo 'c' stays apart from owner 'a' with repo 'b/c'.
  const groups = Map.groupBy(placed, ({ target }) => JSON.stringify([target.owner, target.repo]))
  const chunks = [...groups.values()].flatMap((group) => [...new ChunkIterator(group, chunkSize)])

  // Chunks may finish in any order; writing by index keeps the order of the targets.
  const settled: SettledItem<Value>[] = []
  await mapSettledWithConcurrency(chunks, providerConcurrency, async (members) => {
    // A number that occurs twice is read once, yet each of its targets gets an item.
    const numbers = [...new Set(members.map(({ target }) => target.number))]
    // `Promise.try` turns a synchronous throw into a rejection, which the loop below then records
    // for every member.
    const read = Promise.try(readChunk, (members[0] as (typeof placed)[number]).target, numbers)
    for (const { target, index } of members) {
      try {
        const raw = (await read).get(target.number)
        // A throw from `map` rejects this target alone.
        settled[index] = { status: 'fulfilled', value: raw === undefined ? undefined : map(raw, target) }
      } catch (reason) {
        settled[index] = { status: 'rejected', reason }
      }
    }
  })
  return settled
}

/** Reads the pull requests whose numbers were found for each branch, with one batch for all branches. */
export async function resolvePullRequestNumbers<PullRequest>(
  repositories: readonly RepositoryCoordinate[],
  searches: readonly PromiseSettledResult<{ numbers: number[]; truncated: boolean }>[],
  resolve: (coordinates: ItemCoordinate[]) => Promise<SettledItem<PullRequest>[] | undefined>,
): Promise<SettledItem<BranchPullRequests<PullRequest>>[]> {
  const coordinates = repositories.flatMap(({ owner, repo, project }, index) => {
    const search = searches[index]
    return search?.status === 'fulfilled'
      ? search.value.numbers.map((number) => ({ owner, repo, project, number }))
      : []
  })
  let resolved: SettledItem<PullRequest>[] | undefined
  try {
    resolved = coordinates.length === 0 ? [] : await resolve(coordinates)
    // A missing answer rejects every coordinate, like a failed read.
    if (!resolved) throw new Error('Pull requests could not be resolved')
  } catch (reason) {
    resolved = coordinates.map(() => ({ status: 'rejected', reason }))
  }

  let offset = 0
  return searches.map((search) => {
    if (search.status === 'rejected') return search
    // With searches of 2 numbers, a rejected one and 3 numbers, the slices are 0 to 2 and 2 to 5.
    // A rejected search added no coordinates, so it must not move the offset.
    const slice = resolved.slice(offset, (offset += search.value.numbers.length))
    const pullRequests = slice.flatMap((item) => (item.status === 'fulfilled' && item.value ? [item.value] : []))
    const rejection = slice.find((item) => item.status === 'rejected')
    if (!rejection && pullRequests.length < slice.length) {
      // One that was just opened is listed before every part of its host knows it.
      return { status: 'rejected', reason: new Error('A pull request is listed that could not be found') }
    }
    // One failed pull request rejects its whole branch, so a partial list never looks complete.
    return rejection ?? { status: 'fulfilled', value: { pullRequests, truncated: search.value.truncated } }
  })
}
