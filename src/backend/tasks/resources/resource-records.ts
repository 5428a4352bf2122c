/*
 * Turns stored rows into the resource records of a task. The lister reads bindings from the
 * database, looks up what each one points to, and adds what is known outside it: the merge target
 * and whether a path is on the disk. Worktrees are listed first, because the repositories found
 * there decide whether a link's scope still belongs to the task. The mapping of context items at
 * the end stands apart from the lister and works on a single record.
 */
import { existsSync } from 'node:fs'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type {
  FileResource,
  FolderResource,
  LinkResource,
  NoteResource,
  TaskContextItemRecord,
  TaskResourceRecord,
  WorktreeResource,
} from '#common/tasks/task-resources.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { taskResourceId } from '#backend/storage/tables/binding-states.ts'
import type { TaskFileRecord, TaskFileSummary } from '#backend/storage/tables/task-files.ts'
import type { TaskLinkBinding } from '#backend/storage/tables/task-links.ts'
import { normalizeBranch } from '#backend/storage/tables/task-worktrees.ts'

export interface TaskResourceLister {
  /** Lists a task's worktrees, then folders and files, then links, then notes. Nothing is cached. */
  listTaskResources: (taskId: string) => TaskResourceRecord[]
}

/** Creates the list. `peekMergeTarget` answers what is known without running git, else undefined. */
export function createTaskResourceLister(
  db: AppDatabase,
  { peekMergeTarget }: { peekMergeTarget: (worktreeId: string) => string | null | undefined },
): TaskResourceLister {
  function listWorktrees(taskId: string): WorktreeResource[] {
    const entries = db.getTaskWorktreeEntries(taskId)
    // The repositories are read just when the task has a worktree, as their names serve no other
    // purpose here.
    const names = repoDisplayNames(entries.length > 0 ? db.getRepos() : [])
    return entries.flatMap(({ repoId, worktreeId, addedAt }) => {
      const name = names.get(repoId)
      // An entry whose repository has no display name is left out. A missing worktree row doesn't
      // drop the entry: it stays, with a null path, and `isMain` false.
      if (name === undefined) return []
      const row = db.getWorktree(worktreeId)
      // Null and undefined differ here. Null is an answer and goes into the record, while
      // undefined leaves the `mergeTarget` key out, so a reader can tell that it isn't known yet.
      const mergeTarget = peekMergeTarget(worktreeId)
      return {
        id: taskResourceId(taskId, worktreeId),
        taskId,
        addedAt,
        bindingState: 'live',
        bindingStateAt: null,
        kind: 'worktree',
        worktreeId,
        repo: { id: repoId, name },
        path: row?.path ?? null,
        isMain: row?.isMain ?? false,
        branch: normalizeBranch(row?.branch ?? null),
        base: row?.base ?? null,
        ...(mergeTarget !== undefined && { mergeTarget }),
        goneAt: row?.goneAt ?? null,
        reclaimedAt: row?.reclaimedAt ?? null,
      }
    })
  }

  const listFoldersAndFiles = (taskId: string) =>
    db.getTaskFsResourceBindings(taskId).flatMap(({ resourceId, ...binding }): (FolderResource | FileResource)[] => {
      const resource = db.getFsResource(resourceId)
      // A binding can outlast its resource. It is then skipped, so the list may be shorter than
      // the bindings.
      if (!resource) return []
      const { kind, path, name, description, mimeType, sizeBytes } = resource
      const bound = { id: taskResourceId(taskId, resourceId), taskId, ...binding }
      const named = { resourceId, path, name, description }
      // The disk is asked on each call, synchronously, so a file deleted since the last call shows
      // at once as `onDisk: false` but stays in the list.
      const onDisk = existsSync(path)
      if (kind === 'folder') return [{ ...bound, kind, ...named, onDisk }]
      return [{ ...bound, kind, ...named, owned: resource.ownerTaskId !== null, mimeType, sizeBytes, onDisk }]
    })

  return {
    listTaskResources(taskId) {
      const worktrees = listWorktrees(taskId)
      // These are the repositories of the worktrees listed above, not of the raw entries. With a
      // worktree of `r1` alone, a link scoped to `r2` gets `scopeUnbound: true`, and a link
      // without a scope gets false.
      const repoIds = new Set(worktrees.map(({ repo }) => repo.id))
      return [
        ...worktrees,
        ...listFoldersAndFiles(taskId),
        ...db.listTaskLinks(taskId).map((binding) => toLinkResource(binding, repoIds)),
        ...db.listTaskFileSummaries(taskId).flatMap((file) => (file.kind === 'markdown' ? toNoteResource(file) : [])),
      ]
    },
  }
}

/**
 * The fields about the target come from `link`, and those about its tie to this task from the
 * binding. Optional keys are left out when empty, while `scope` and `provider` become null.
 */
function toLinkResource(binding: TaskLinkBinding, boundRepoIds: ReadonlySet<string>): LinkResource {
  const { id, taskId, link, label, scopeRepoId, addedAt, bindingState, bindingStateAt, sessionId } = binding
  const { githubIssueNodeId, movedTo, providerState } = link
  return {
    id,
    taskId,
    kind: 'link',
    url: link.url,
    linkKind: link.kind,
    ...(githubIssueNodeId && { githubIssueNodeId }),
    ...(movedTo && { movedTo }),
    scope: scopeRepoId ? { repoId: scopeRepoId } : null,
    provider: link.provider || null,
    identifier: link.identifier,
    headBranch: link.headBranch,
    title: link.title,
    label,
    status: link.state,
    ...(providerState && { providerState }),
    draft: link.draft,
    merged: link.merged,
    syncedAt: link.syncedAt,
    scopeUnbound: scopeRepoId !== null && !boundRepoIds.has(scopeRepoId),
    addedAt,
    bindingState,
    bindingStateAt,
    ...(sessionId && { sessionId }),
  }
}

/**
 * Works from a summary, so the record has a title and version but no content.
 */
function toNoteResource(note: TaskFileSummary): NoteResource {
  const { id, taskId, addedAt, bindingState, bindingStateAt, title, origin, version, updatedAt } = note
  const author = { addedBy: note.addedBy, sessionId: note.sessionId }
  return {
    id,
    taskId,
    addedAt,
    bindingState,
    bindingStateAt,
    kind: 'note',
    title,
    origin,
    version,
    updatedAt,
    ...author,
  }
}

/**
 * Shapes one stored item by its kind: markdown carries its content, and another kind carries the
 * fields of a file. Missing values become an empty string or 0, so the result has no nulls in
 * them. `addedAt` goes out as `createdAt`.
 */
export function toTaskContextItemRecord(item: TaskFileRecord): TaskContextItemRecord {
  const { id, version, title, addedAt: createdAt, updatedAt, origin, bindingState, kind: type } = item
  const head = { id, version, title, createdAt, updatedAt, origin, bindingState }
  if (type === 'markdown') return { ...head, type, content: item.content ?? '' }
  return {
    ...head,
    type,
    filename: item.filename ?? '',
    mimeType: item.mimeType ?? '',
    sizeBytes: item.sizeBytes ?? 0,
    storageKey: item.storageKey ?? '',
  }
}
