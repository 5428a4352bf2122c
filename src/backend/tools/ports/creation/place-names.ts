/*
 * Translates between the places of a task and the names, ids and paths by which agents refer to
 * them, and picks a place for a session when none was named. Showing and finding depend on each
 * other: a name that is shown is matched again when it is passed back, so both go through the same
 * naming functions. Finding gives undefined for no match, which callers can turn into the error
 * that lists the valid names, and throws when several places match.
 */
import { basename, isAbsolute } from 'node:path'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { listTaskPlaces, type BoundTaskPlace, type TaskPlace } from '#backend/tasks/places/task-places.ts'
import { ambiguousName } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'

/** The display names of repositories, by repository id. */
export type RepoNames = ReadonlyMap<string, string>

export const readRepoNames = (db: Pick<AppDatabase, 'getRepos'>): RepoNames => repoDisplayNames(db.getRepos())

/**
 * On branch main, the repository app gives app@main; without a branch it gives app@detached.
 */
export const worktreePlaceName = (repoName: string, branch: string | null): string =>
  `${repoName}@${branch ?? 'detached'}`

/**
 * The suffix keeps a planned worktree apart from an existing one on the same branch, as in
 * app@main (planned) beside app@main.
 */
export const plannedPlaceName = (repoName: string, branch: string | null): string =>
  `${branch ? `${repoName}@${branch}` : repoName} (planned)`

/** The name by which agents see a place, and may pass it back. */
export function placeName(place: TaskPlace, repoNames: RepoNames): string {
  if (place.kind === 'task-folder') return basename(place.path)
  // An empty name falls back to the last part of the path, just like a missing one.
  if (place.kind === 'folder') return place.name || basename(place.path)
  const name = place.kind === 'repo' ? worktreePlaceName : plannedPlaceName
  return name(repoNames.get(place.repoId) ?? place.repoId, place.branch)
}

/**
 * A planned place has no worktree yet, so it goes by the id of its repository.
 */
export const placeId = (place: BoundTaskPlace): string =>
  place.kind === 'repo'
    ? typedId('worktree', place.worktreeId)
    : typedId(place.kind === 'folder' ? 'folder' : 'repo', place.repoId)

/** The task's place with this id, name or path. Failing that, the task's only place in a repository of this name. */
export function findPlace(
  db: AppDatabase,
  taskId: string,
  argument: string,
  argumentName: string,
): BoundTaskPlace | undefined {
  const repoNames = readRepoNames(db)
  const places = listTaskPlaces(db, taskId)
  const text = argument.trim()
  const is = (name: string | undefined) => name?.toLowerCase() === text.toLowerCase()
  // The tests run from the most exact to the loosest, and the first that matches anything decides.
  // Given app@main and app@dev, the text app@dev matches one place by name, while app falls
  // through to the last test, matches both and is refused as ambiguous.
  const tests: ((place: BoundTaskPlace) => boolean)[] = [
    (place) => is(placeId(place)) || (place.kind !== 'planned' && is(place.worktreeId)),
    (place) => isAbsolute(text) && place.kind !== 'planned' && locationKey(place.path ?? '') === locationKey(text),
    (place) => is(placeName(place, repoNames)),
    (place) => place.kind === 'planned' && is(worktreePlaceName(repoNames.get(place.repoId) ?? '', place.branch)),
    ({ repoId }) => is(repoNames.get(repoId)) || is(typedId('repo', repoId)),
  ]
  const found = tests.map((test) => places.filter(test)).find(({ length }) => length > 0) ?? []
  if (found.length <= 1) return found[0]
  const candidates = found.map((place) => ({
    id: placeId(place),
    detail: ('path' in place && place.path) || 'no path',
  }))
  throw ambiguousName('places', text, candidates, argumentName)
}

export function unknownPlace(db: AppDatabase, taskId: string, argument: string, argumentName: string): ToolError {
  const repoNames = readRepoNames(db)
  const names = listTaskPlaces(db, taskId).map((place) => placeName(place, repoNames))
  const advice = names.length > 0 ? `Pass one of these in ${argumentName}: ${names.join(', ')}.` : 'It has no places.'
  return new ToolError(`${typedId('task', taskId)} has no place ${JSON.stringify(argument)}. ${advice}`, 'unknownId')
}

/**
 * Tries the asked worktree, then the only place still present, then the only place at all, and the
 * task folder when there are no places. Several candidates are refused rather than guessed at.
 */
export function chooseStartPlace(
  places: readonly TaskPlace[],
  task: { id: string; folderPath: string | null },
  repoNames: RepoNames,
  worktreeId?: string,
): { place: TaskPlace; alsoGone?: string[] } {
  const asked = worktreeId && places.find((place) => 'worktreeId' in place && place.worktreeId === worktreeId)
  if (asked) return { place: asked }
  const namesOf = (some: readonly TaskPlace[]) => some.map((place) => placeName(place, repoNames))
  const [present, gone] = [places.filter((place) => !place.gone), places.filter((place) => place.gone)]
  // Places that are gone do not stand in the way of the one that is left, but their names are
  // returned so that the caller can report them.
  if (present.length === 1) return { place: present[0]!, ...(gone.length > 0 && { alsoGone: namesOf(gone) }) }
  // This place is gone, or the line above would have taken it. It is still returned, so the caller
  // must check for that.
  if (places.length === 1) return { place: places[0]! }
  const id = typedId('task', task.id)
  if (places.length > 0) {
    // Gone places are named only when none is present, so the agent is not sent to one while
    // others would do.
    const names = namesOf(present.length > 0 ? present : places)
    throw new ToolError(`Task ${id} has ${names.length} places, so name one with place: ${names.join(', ')}.`)
  }
  if (task.folderPath) return { place: { kind: 'task-folder', path: task.folderPath, gone: false } }
  throw new ToolError(
    `${id} has no place and no task folder to start in. Pass newPlace, or ask the user to add a repository to the task.`,
  )
}
