/*
 * Lets a page list and search the files in a session's folder or in a task's own folder. Requests
 * about a session first look up its folder and fail if there is none; the search then works the
 * same for sessions and tasks. Listing takes a path from the page and so has to check that it
 * stays inside. Two further requests settle an offer and refuse a reset.
 */
import { resolve } from 'node:path'
import { z } from 'zod'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { fileRefusal } from '#backend/foundation/files/outside-files.ts'
import { searchFolderFiles } from '#backend/foundation/utilities/folder-files.ts'
import { listDirectory } from '#backend/server/files/list-directory.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { checked, id, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

const maxSearchHits = 100

/** Requests about the files around a session or a task, also where no repository contains them. */
export const createSessionFileHandlers = ({
  agent,
  db,
  folderFiles,
}: Pick<BackendServices, 'agent' | 'db' | 'folderFiles'>) => {
  function folderOfSession(sessionId: string): string {
    const path = agent.findSessionRecord(sessionId)?.worktreePath
    if (!path) throw new CodedError('session_not_found', 'This session no longer exists.', { kind: 'not-found' })
    return path
  }
  // The query is trimmed and put in lower case here, so 'HOURS' finds 'hours.md'. At most 100 hits
  // are asked for.
  const search = async (folder: string, query: string) =>
    searchFolderFiles(await folderFiles.files(folder), query.trim().toLowerCase(), maxSearchHits)

  return {
    listSessionDir: checked([id, optionalText], (sessionId, relPath) => {
      const root = folderOfSession(sessionId)
      // `resolve` follows '..' and lets an absolute path replace the root, so the check must be on
      // its result. With the root /w/work, 'notes' gives /w/work/notes, while '..' gives /w and is
      // refused. Without a path, the root itself is listed.
      const folder = resolve(root, relPath ?? '')
      if (!holdsPath(root, folder)) throw fileRefusal(`${relPath} lies outside the session's folder`)
      return listDirectory(folder)
    }),
    searchSessionFiles: checked([id, optionalText], (sessionId, query = '') =>
      search(folderOfSession(sessionId), query),
    ),
    searchTaskFolderFiles: checked([id, optionalText], async (taskId, query = '') => {
      // A task that doesn't exist and one without a folder are treated alike: there is nothing to
      // search, so the result is empty.
      const folder = db.getTaskSummary(taskId)?.folderPath
      return folder ? search(folder, query) : []
    }),
    settleUiOffer: checked([id, id, z.string()], (sessionId, offerId) => agent.settleUiOffer(sessionId, offerId)),
    // A session that lost its conversation would be another one: that is what new sessions are for.
    resetSession: checked([id], () => {
      throw new CodedError('session_reset_unavailable', 'A session cannot be reset. Start a new one instead.', {
        kind: 'conflict',
      })
    }),
  } satisfies HandlerSet<'agent'>
}
