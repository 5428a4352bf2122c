/*
 * Builds the handlers through which pages read tracked paths and search files. Those for tracked
 * paths pair a schema for each argument with a call to the `git` service; those for searching pass
 * the request through `checkedSearch` before `fileSearch` gets it.
 */
import { isAbsolute } from 'node:path'
import { z } from 'zod'
import type { FileSearchRequest } from '#common/git/file-search.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { validateFileSearchRequest } from '../request-checks.ts'

/**
 * Refuses fractions and negative numbers, for offsets as well as limits.
 */
const count = z.int().min(0)
const paths = z.array(z.string()).readonly()

/**
 * Methods that take the arguments as they come are passed directly; the two with a wrapper fill in
 * a missing folder or page.
 */
export const createTrackedPathHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({
    readTrackedLevel: checked([id, optionalText, optionalText], (repoPath, folder, known) =>
      git.readTrackedLevel(repoPath, folder ?? '', known),
    ),
    trackedSummary: checked([id], git.trackedSummary),
    filterTrackedFiles: checked([id, z.string(), optional(count)], git.filterTrackedFiles),
    lookupTrackedPaths: checked([id, paths], git.lookupTrackedPaths),
    rankTrackedPaths: checked([id, paths], git.rankTrackedPaths),
    readTrackedPage: checked([id, optional(z.object({ offset: count, limit: count }))], (repoPath, page) =>
      git.readTrackedPage(repoPath, page ?? { offset: 0, limit: 0 }),
    ),
  }) satisfies HandlerSet<'git'>

/**
 * The general check comes first, since the next one already relies on `sources` being a list.
 */
function checkedSearch(request: FileSearchRequest): FileSearchRequest {
  const refusal = validateFileSearchRequest(request)
  if (refusal) throw invalidRequest(refusal)
  if (!request.sources.every(({ root }) => isAbsolute(root)))
    throw invalidRequest('the root of each source must be absolute')
  // A query that isn't a string is replaced, not refused.
  return { ...request, query: typeof request.query === 'string' ? request.query : '' }
}

export const createFileSearchHandlers = ({ fileSearch }: Pick<BackendServices, 'fileSearch'>) =>
  ({
    searchFiles: (request) => fileSearch.searchFiles(checkedSearch(request)),
    warmFileSearch: (request) => fileSearch.warmFileSearch(checkedSearch(request)),
  }) satisfies HandlerSet<'app'>
