/*
 * Checks the form of three task search requests and passes them on: text matching to matchTaskText
 * with the database, finding and ranking to the archive. The schemas settle only the shape; the
 * meaning of queries and tokens is left to those searches.
 */
import { z } from 'zod'
import { archiveOrders } from '#common/task-query/archive-search.ts'
import { searchSources } from '#common/task-query/tokens.ts'
import { matchTaskText } from '#backend/tasks/search/text-match.ts'
import type { BackendServices } from '../services.ts'
import { checked } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

const textRequest = z.object({
  queries: z.array(z.object({ query: z.string(), sources: z.array(z.string()) })),
  isOpen: z.boolean().optional(),
})

const tokens = z.array(z.string())
/**
 * Every field of search may be missing, but search itself and order are required.
 */
const archiveRequest = z.object({
  search: z
    .object({
      q: z.string(),
      searchIn: z.array(z.enum(searchSources)),
      filters: tokens,
      anyOf: z.array(z.array(tokens)),
    })
    .partial(),
  order: z.enum(archiveOrders),
  after: z.string().optional(),
})
const rankRequest = z.object({
  query: z.string(),
  linkedKey: z.string().optional(),
  uses: z.record(z.string(), z.number()),
})

/**
 * For text matching, isOpen true limits the search to the ids of live tasks; false and a missing
 * value both pass no limit.
 */
export const createTaskSearchHandlers = ({ db, archive }: Pick<BackendServices, 'db' | 'archive'>) =>
  ({
    matchTaskText: checked([textRequest], ({ queries, isOpen }) =>
      matchTaskText({ queries }, db, isOpen ? db.getLiveTaskIds() : undefined),
    ),
    findArchivedTasks: checked([archiveRequest], (request) => archive.findArchivedTasks(request)),
    rankArchivedTasks: checked([rankRequest], (request) => archive.rankArchivedTasks(request)),
  }) satisfies HandlerSet<'app'>
