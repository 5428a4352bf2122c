import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import type { createCatalog } from '#backend/repos/catalog/catalog.ts'
import { findCheckout, readHead } from '#backend/repos/catalog/checkout-files.ts'
import { worktreeIdOf } from '#backend/repos/worktrees/worktree-entry.ts'
import { recordWorktreeInRegistry, toPlace } from '../locks/worktree-registry.ts'
import { cutTitle, placeholderTaskName } from '../naming/prompt-name.ts'
import { claimBoundWorktree } from '../service/task-bindings.ts'
import { insertTask } from '../service/task-edits.ts'
import { prepareTaskFolder } from '../service/task-folders.ts'
import type { TaskParts } from '../service/task-parts.ts'

/** A folder in which the person has worked with another agent tool. */
export interface WorkspaceToImport {
  worktreePath: string
  title: string
  notes: string | null
  /** The app in which the notes were written, which names them in the task. */
  sourceLabel: string
  /** The branch into which the work is to be merged. */
  mergeTarget: string | null
}

/** The place in which a conversation of the new task continues. */
export interface ImportedPlace {
  taskId: string
  repoId: string
  worktreeId: string
  worktreePath: string
}

type ImportParts = Pick<TaskParts, 'db' | 'events' | 'git' | 'logger' | 'dataDir' | 'taskContext'> & {
  catalog: Pick<ReturnType<typeof createCatalog>, 'addLocationByPath'>
}

/** Makes tasks of workspaces of other agent tools, in the same folders: nothing is checked out or moved. */
export function createImportedTasks(parts: ImportParts) {
  const { db, git, logger, taskContext, catalog } = parts

  /**
   * Finds a repository's main worktree by its files, because git doesn't run before the person trusts the repository.
   */
  async function findMainWorktree({ id: repoId, path, trusted }: RepoRecord): Promise<WorktreeEntry> {
    const listed = trusted ? await git.worktreeDiscover(path, repoId).catch(() => []) : []
    const main = listed.find(({ isMainWorktree }) => isMainWorktree)
    if (main) return main
    const checkout = await findCheckout(path)
    const { branch, head } = checkout ? await readHead(checkout) : { branch: null, head: '' }
    return { id: worktreeIdOf(repoId, path), repoId, path, branch, head, isMainWorktree: true, bare: false }
  }

  return {
    findImportedTask: (folder: string) => db.findFolderImport(folder),

    /**
     * Imports a workspace. `keepChats` stores the task's conversations. It runs in the transaction that stores the task
     * and marks its folder as imported, so that a crash never leaves a half of it.
     */
    async importWorkspace<T>(
      { worktreePath, title, notes, sourceLabel, mergeTarget }: WorkspaceToImport,
      keepChats: (place: ImportedPlace) => T,
    ): Promise<T> {
      const added = await catalog.addLocationByPath(worktreePath)
      if (added.kind === 'missing' || added.kind === 'not-directory') {
        throw new CodedError('PATH_NOT_FOUND', `There is no folder at ${worktreePath}.`, { kind: 'not-found' })
      }
      const repo = added.kind === 'repo' ? added.repo : undefined
      const worktree = added.kind === 'repo' ? (added.worktree ?? (await findMainWorktree(added.repo))) : undefined

      const folderId = added.kind === 'folder' ? added.resource.id : ''
      const at = worktree
        ? { repoId: worktree.repoId, worktreeId: worktree.id }
        : { repoId: folderId, worktreeId: folderWorktreeId(folderId) }

      return db.deferTaskRowChanges(async () => {
        const { taskId, kept } = db.transaction(() => {
          const name = cutTitle(title.replace(/\s+/g, ' ').trim()) || placeholderTaskName
          const worktrees = worktree ? [{ ...at, branch: worktree.branch }] : []
          const { id } = insertTask(parts, { name, prompt: '', projectId: null, worktrees })
          db.recordFolderImport(worktreePath, id)
          if (notes) taskContext.addItem(id, { title: sourceLabel, content: notes })
          if (worktree) recordWorktreeInRegistry(db, logger, at.repoId, toPlace(worktree, mergeTarget), null)
          else db.bindTaskFsResource(id, folderId)
          return { taskId: id, kept: keepChats({ taskId: id, ...at, worktreePath }) }
        })
        await prepareTaskFolder(parts, taskId)
        if (repo?.trusted && worktree) await claimBoundWorktree(parts, taskId, repo, worktree)
        return kept
      })
    },
  }
}
