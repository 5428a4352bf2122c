/*
 * Turns what an agent typed into one worktree id, or throws an error that lists the candidates or
 * says what to pass instead. Only live worktrees are searched, and the task's own entries serve
 * just to narrow several matches.
 */
import { win32 } from 'node:path'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { Worktree } from '#backend/storage/tables/worktrees.ts'
import { ambiguousName } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'
import { readRepoNames, worktreePlaceName } from '../creation/place-names.ts'

/**
 * Finds a worktree among all that Orvane knows, by its place name or path. A worktree that the task doesn't hold yet is
 * preferred.
 */
export function lookUpWorktree(db: AppDatabase, taskId: string, argument: string): string {
  const text = argument.trim()
  // Windows' rule takes a leading slash too.
  const isPath = win32.isAbsolute(text)
  const repoNames = readRepoNames(db)
  // A repository answers to its display name and to each alias. With the alias "store" for "shop",
  // both shop@fix and store@fix name the same worktree, in upper or lower case.
  const namesOf = new Map(db.getRepos().map(({ id, aliases }) => [id, [repoNames.get(id)!, ...aliases]]))
  const isMeant = ({ repoId, branch, path }: Worktree) =>
    isPath
      ? path !== null && locationKey(path) === locationKey(text)
      : namesOf.get(repoId)?.some((name) => worktreePlaceName(name, branch).toLowerCase() === text.toLowerCase())

  const matching = db.listLiveWorktrees().filter(isMeant)
  const bound = new Set(db.getTaskWorktreeEntries(taskId).map(({ worktreeId }) => worktreeId))
  const unbound = matching.filter(({ id }) => !bound.has(id))
  // If two worktrees match and the task holds one, the other is meant. If it holds every match,
  // they all stay, so naming a single held worktree still finds it, and several are ambiguous.
  const found = unbound.length > 0 ? unbound : matching
  if (found.length === 1) return found[0]!.id
  const candidates = found.map(({ id, path }) => ({ id: typedId('worktree', id), detail: path ?? 'no path' }))
  if (found.length > 1) throw ambiguousName('worktrees', text, candidates, 'place')
  throw new ToolError(
    isPath
      ? `Orvane knows no worktree at ${text}. Pass repo and path to attach one it has not seen yet.`
      : `Orvane knows no worktree named ${JSON.stringify(text)}. Pass its worktree id, or repo and path with the path git worktree list reports.`,
    'unknownId',
  )
}
