/*
 * Lists repositories and folders as one kind of location, and finds one of them from what an agent
 * typed. The methods start from listLocations, which reads the database anew, so they share one
 * notion of what exists and what it is called. Rows mark the locations that belong to the caller's
 * task, while resolving a name ignores the task and looks only at the kind asked for.
 */
import { isAbsolute } from 'node:path'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { searchTerms, termsMatch } from '#common/task-query/search-terms.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { ambiguousName, unknownId } from '#backend/tools/server/refusals.ts'
import { parseToolId, typedId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'

type LocationKind = 'repo' | 'folder'

interface Location {
  kind: LocationKind
  id: string
  name: string
  path: string
  description: string | null
  customName?: string | null
  aliases: readonly string[]
  trusted: boolean
}

/** The repositories and folders that agents may work in. */
export function createRepoListing(db: AppDatabase) {
  function listLocations(): Location[] {
    const repos = db.getRepos()
    // Takes all repositories at once, as a display name may depend on the others. The result
    // replaces the stored name in the rows and in the lookup by name.
    const names = repoDisplayNames(repos)
    // A task's own folder is no place for other work.
    const ofTasks = new Set(db.listTaskFolderPaths())
    const folders = db.listFsResources().filter(({ kind, path }) => kind === 'folder' && !ofTasks.has(path))
    return [
      ...repos.map((repo): Location => ({ ...repo, kind: 'repo', name: names.get(repo.id) ?? repo.name })),
      ...folders.map((folder): Location => ({ ...folder, kind: 'folder', aliases: [] })),
    ]
  }

  // Repository and folder ids share one set. The repositories of the task's project count too, so
  // one can be marked your-task though the task has no worktree in it. A caller without a task
  // gets an empty set.
  function locationIdsOfTask(callerSessionId: string): Set<string> {
    const task = db.getTaskSummary(db.getSessionMetadata(callerSessionId)?.taskId ?? '')
    if (!task) return new Set()
    const ofProject = (task.projectId && db.getProject(task.projectId)?.repos) || []
    return new Set([
      ...task.worktreeEntries.map(({ repoId }) => repoId),
      ...task.fsResourceIds,
      ...ofProject.map(({ id }) => id),
    ])
  }

  // Fields are left out when they hold the ordinary case: kind appears only for folders, trusted
  // only when it is false, and aliases only when there are some.
  function toRow(location: Location, inTask: ReadonlySet<string>, detail: 'short' | 'full') {
    const { kind, id, name, trusted, aliases, path, description, customName } = location
    return {
      id: typedId(kind, id),
      name,
      ...(kind === 'folder' && { kind }),
      ...(inTask.has(id) && { relation: 'your-task' }),
      ...(!trusted && { trusted }),
      ...(aliases.length > 0 && { aliases }),
      ...(detail === 'full' && { path, description, customName }),
    }
  }

  return {
    /** Every repository and folder that matches, repositories first. */
    repoList(callerSessionId: string, { query = '', detail }: { query?: string; detail: 'short' | 'full' }) {
      const terms = searchTerms(query)
      const inTask = locationIdsOfTask(callerSessionId)
      // The name, path and aliases are joined into one text, so the words of a query may come from
      // different fields, such as one from the name and one from the path.
      return listLocations()
        .filter(({ name, path, aliases }) => termsMatch(terms, [foldLetters([name, path, ...aliases].join(' '))]))
        .map((location) => toRow(location, inTask, detail))
    },

    repoGet(callerSessionId: string, repoId: string) {
      const repo = listLocations().find(({ kind, id }) => kind === 'repo' && id === repoId)
      if (!repo) throw unknownId('repo', repoId, 'repo_list')
      // A repository without stored preferences is reported with the defaults, rebase and no push.
      const { operation: syncMethod = 'rebase', push: syncPush = false } = db.syncPreferences(repoId)
      return { ...toRow(repo, locationIdsOfTask(callerSessionId), 'full'), syncMethod, syncPush }
    },

    /** Finds a repository or folder by its id, path, name or alias. `kind` is also the name of the argument. */
    resolveLocation(argument: string, kind: LocationKind): { id: string } {
      const text = argument.trim()
      const locations = listLocations().filter((location) => location.kind === kind)
      // Text with a typed prefix is settled by id alone. It never falls through to names, so a
      // stale id can't match something else by chance.
      if (/^(repo|folder|worktree|task|session):/.test(text)) {
        const { raw } = parseToolId(text, kind, kind)
        if (!locations.some(({ id }) => id === raw)) throw unknownId(kind, raw, 'repo_list')
        return { id: raw }
      }
      const is = (name: string) => name.toLowerCase() === text.toLowerCase()
      // The tests run from the most exact to the loosest, and the first that matches anything
      // decides. If one repository is named "api" and another has the alias "api", then "api"
      // means the first and isn't ambiguous. Only several matches within one test are. Names and
      // aliases ignore case, but ids don't.
      const tests: ((location: Location) => boolean)[] = [
        ({ id, path }) => id === text || (isAbsolute(text) && locationKey(path) === locationKey(text)),
        ({ name }) => is(name),
        ({ aliases }) => aliases.some(is),
      ]
      const found = tests.map((test) => locations.filter(test)).find(({ length }) => length > 0) ?? []
      if (found.length === 1) return { id: found[0]!.id }
      const [one, many] = kind === 'repo' ? ['repository', 'repositories'] : ['folder', 'folders']
      const candidates = found.map(({ id, path }) => ({ id: typedId(kind, id), detail: path }))
      if (found.length > 1) throw ambiguousName(many, text, candidates, kind)
      throw new ToolError(
        `Orvane knows no ${one} ${JSON.stringify(text)}. Pass an id or name from repo_list.`,
        'unknownId',
      )
    },
  }
}
