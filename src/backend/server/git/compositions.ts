/*
 * Links the compose service to the tasks in the database. The caller supplies the other parts;
 * this code adds a child logger and a lookup that leads from a folder to its worktree, on to a
 * task, and then to that task's prompt, links and files. The service is disposed at shutdown.
 */
import { createCompositions, type ComposeParts, type Compositions } from '#backend/sync/compose/compose-service.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { ServiceContext } from '../services.ts'

/** Creates the services that regroup changes into commits, one working copy at a time. */
export function createComposeServices(
  { db, logger, onShutdown }: ServiceContext,
  parts: Omit<ComposeParts, 'logger' | 'describeChange'>,
): Compositions {
  const compositions = createCompositions({
    ...parts,
    logger: logger.child('compose'),
    describeChange(repoPath) {
      const key = locationKey(repoPath)
      // Location keys are compared on both sides, so two spellings of a path that yield the same
      // key match.
      const worktree = db.listLiveWorktrees().find(({ path }) => path !== null && locationKey(path) === key)
      // Only the first task counts; without a worktree or a task, the description is an empty
      // object.
      const [first] = worktree ? db.getTasksForWorktree(worktree.id) : []
      const task = first && db.getTask(first.taskId)
      if (!task) return {}
      const links = db.listTaskLinks(task.id).map(({ link }) => link)
      const ofKind = (kind: string) => links.filter((link) => link.kind === kind)
      // Identifier `12` and title `Fix` give `12 Fix`; if one is missing, no stray space remains.
      const titlesOf = (kind: string) =>
        ofKind(kind).map(({ identifier, title }) => [identifier, title].filter(Boolean).join(' '))
      return {
        issueUrl: ofKind('issue')[0]?.url,
        pullRequestUrl: ofKind('pr')[0]?.url,
        authoring: {
          intent: task.prompt ?? undefined,
          issues: titlesOf('issue'),
          pullRequests: titlesOf('pr'),
          notes: db
            .listTaskFiles(task.id)
            .flatMap(({ content }) => (content && content !== task.prompt ? content : [])),
        },
      }
    },
  })
  onShutdown(() => compositions.dispose())
  return compositions
}
