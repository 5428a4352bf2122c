/*
 * Lists the workspaces of other agent tools, tells which can become tasks, and turns chosen ones
 * into tasks. A source's raw records pass through one inspection, which looks for an existing
 * task, checks the folder, completes the chats and tests which can be resumed. Listing and
 * importing share that inspection, so an import judges the state anew instead of relying on what
 * was listed before. Within one run, a scope shares the records read from each source.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ImportSourceInfo, ImportWorkspace } from '#common/onboarding/import.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { TrackUsage } from '#contract/usage-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import {
  chatKey,
  withDiscoveredChats,
  type ChatId,
  type ChatSelection,
  type DiscoverChats,
  type ImportChat,
} from './chat-discovery.ts'
import { classifyExternalDatabaseError, ExternalDatabaseError } from './external-database.ts'
import type { ImportSource, RawImportWorkspace } from './import-source.ts'
import { latestOf } from './stored-values.ts'

export type ImportSkipReason = 'alreadyImported' | 'folderMissing' | 'archived' | 'notFound'

/**
 * `failed` stands for an error while the task is created. When the source's data can't be read,
 * the promise rejects instead.
 */
export type ImportItemOutcome =
  | { kind: 'imported'; chatsResumed: number; chatsFailed: number }
  | { kind: 'skipped'; reason: ImportSkipReason }
  | { kind: 'failed'; title: string; message: string | null }

/** What one run has read already. Each run has its own, so that the next one sees what changed. */
export interface ImportScope {
  /** Begins to look for the chats of a workspace that is imported soon. Never fails. */
  prefetch(sourceId: string, key: string): Promise<void>
  /**
   * Taken once when the scope is created. When undefined, prefetching does nothing and the
   * recorded chats are used as they are.
   */
  discover: DiscoverChats | undefined
  find(sourceId: string, key: string): Promise<RawImportWorkspace | undefined>
}

export interface ImportWorkspaces {
  listSources(): ImportSourceInfo[]
  /** Lists the workspaces of one tool. Fails with a sentence for the person when its data can't be read. */
  listWorkspaces(sourceId: string): Promise<ImportWorkspace[]>
  /**
   * Counts without looking for further chats or transcripts, so it costs less than a listing.
   */
  countImportable(sourceId: string): Promise<number>
  createScope(): ImportScope
  importWorkspace(sourceId: string, key: string, scope: ImportScope): Promise<ImportItemOutcome>
}

interface TaskName {
  id: string
  name: string
}

export interface ImportWorkspacesOptions {
  sources: readonly ImportSource[]
  logger: ScopedLogger
  /** Finds the task that was imported from the folder. */
  findImportedTask: (folder: string) => TaskName | undefined
  /** Finds the session that holds the chat, and its task. */
  findStoredSession: (adapterId: string, sessionId: string) => { task: TaskName | undefined } | undefined
  /**
   * `cwd` is the folder in which the chat ran, which may differ from the workspace's.
   */
  transcriptExists(chat: {
    adapterId: string
    sessionId: string
    cwd: string
    selection?: ChatSelection
  }): Promise<boolean>
  /** Answers undefined where nobody looks for further chats. */
  discoverChats(): DiscoverChats | undefined
  folderExists: (path: string) => Promise<boolean>
  /** Translates the other tool's name of an agent program; null for one that Orvane doesn't run. */
  toAdapterId: (agent: string | null) => string | null
  /**
   * Receives just the chats that passed the transcript check.
   */
  createTask(
    workspace: RawImportWorkspace & { sourceLabel: string },
    chats: readonly (ImportChat & { adapterId: string })[],
  ): Promise<{ chatsResumed: number; chatsFailed: number }>
  track: TrackUsage | undefined
}

/**
 * Limits how many workspaces are inspected at a time. The chats within one workspace are checked
 * together, without a limit of their own.
 */
const inspectedAtOnce = 8

export function createImportWorkspaces(options: ImportWorkspacesOptions): ImportWorkspaces {
  const { sources, logger, findImportedTask, findStoredSession, toAdapterId, folderExists } = options
  // The sources whose count was already reported as usage, for as long as this service lives.
  const counted = new Set<string>()

  const labelOf = (sourceId: string) => sources.find(({ id }) => id === sourceId)?.label ?? sourceId

  async function listRaw(sourceId: string): Promise<RawImportWorkspace[]> {
    const source = sources.find(({ id }) => id === sourceId)
    if (!source) throw invalidRequest(`No app to import from: ${sourceId}`)
    // A set, so that a reason that comes up for many records is logged once.
    const unrecognized = new Set<string>()
    try {
      return await source.list({ onUnrecognized: (reason) => unrecognized.add(reason) })
    } catch (err) {
      const failure = classifyExternalDatabaseError(err)
      // Errors that already have the right type pass through, as do those that don't concern
      // access to the file. A lock becomes `busy`, and what remains becomes `unreadable`.
      if (err instanceof ExternalDatabaseError || failure === 'schema' || failure === 'other') throw err
      throw new ExternalDatabaseError(failure === 'locked' ? 'busy' : 'unreadable', err)
    } finally {
      // Runs after a failure too, so what was passed over before it still reaches the log.
      if (unrecognized.size > 0) logger.info('import: data not understood', { sourceId, reasons: [...unrecognized] })
    }
  }

  const normalise = ({ sessions }: RawImportWorkspace): ImportChat[] => {
    const chats = sessions.map(({ agent, ...chat }) => ({ ...chat, adapterId: toAdapterId(agent) }))
    // Of chats with the same key, the last one's data wins but the first one's position stays: a
    // (title X), b, a (title Y) gives a (title Y), b.
    return [...new Map(chats.map((chat) => [chatKey(chat), chat])).values()]
  }

  const holderOf = ({ adapterId, sessionId }: ChatId) =>
    adapterId ? findStoredSession(adapterId, sessionId) : undefined

  // The folder decides first, then the first chat whose session belongs to a task. A session
  // without a task doesn't make the workspace imported.
  const findTask = ({ worktreePath }: RawImportWorkspace, chats: readonly ImportChat[]): TaskName | undefined =>
    findImportedTask(worktreePath) ?? chats.map((chat) => holderOf(chat)?.task).find(Boolean)

  async function findChats(raw: RawImportWorkspace, discover: DiscoverChats | undefined): Promise<ImportChat[]> {
    const own = normalise(raw)
    if (!discover) return own
    try {
      return await withDiscoveredChats(raw, own, {
        discover,
        toAdapterId,
        // Stricter than `findTask`: a session without a task also keeps its chat from being added.
        isHeld: (chat) => holderOf(chat) !== undefined,
      })
    } catch (err) {
      logger.warn('import: chat discovery failed', { key: raw.key, err })
      // Discovery is an extra, so its failure leaves the recorded chats usable.
      return own
    }
  }

  async function isResumable({ adapterId, sessionId, cwd, selection }: ImportChat, folder: string): Promise<boolean> {
    if (!adapterId) return false
    try {
      // A discovered chat's own folder comes first, then the recorded one, then the workspace's.
      // With a selection for /ready and a recorded /shop, the lookup uses /ready.
      const where = { cwd: selection?.cwd ?? cwd ?? folder, ...(selection && { selection }) }
      return await options.transcriptExists({ adapterId, sessionId, ...where })
    } catch (err) {
      logger.warn('import: transcript lookup failed', { adapterId, sessionId, err })
      // A failed lookup counts as not resumable, so one chat can't fail the whole workspace.
      return false
    }
  }

  async function inspect(raw: RawImportWorkspace, discover: DiscoverChats | undefined) {
    const { key, repoRoot, repoName, worktreePath, branch, title, notes, mergeTarget } = raw
    const own = normalise(raw)
    const task = raw.archived ? undefined : findTask(raw, own)
    const exists = !raw.archived && (await folderExists(worktreePath))
    // Further chats are looked for only where a task can still be created; the other states show
    // the recorded ones.
    const chats = exists && !task ? await findChats(raw, discover) : own
    // Matches `chats` by index, and both uses below depend on that order.
    const resumable = await Promise.all(chats.map(async (chat) => exists && (await isResumable(chat, worktreePath))))
    // The order sets the precedence: archived beats imported, which beats a missing folder.
    const status = raw.archived ? 'archived' : task ? 'imported' : exists ? 'ready' : 'missing-folder'
    const lastActiveAt = latestOf(raw.lastActiveAt, ...chats.map((chat) => chat.lastActiveAt)) ?? null
    const workspace: ImportWorkspace = {
      key,
      repoRoot,
      repoName,
      worktreePath,
      branch,
      title,
      notes,
      mergeTarget,
      sessions: chats.map(({ adapterId, sessionId, title: name }, at) => ({
        adapterId,
        sessionId,
        title: name,
        resumable: resumable[at]!,
      })),
      lastActiveAt: status === 'ready' ? lastActiveAt : null,
      status,
      ...(task && { importedTask: { id: task.id, name: task.name } }),
    }
    // Keeps the chat's folder and selection, which the listed sessions leave out but creating the
    // task may need.
    const toResume = chats.flatMap(({ adapterId, ...chat }, at) =>
      adapterId && resumable[at] ? [{ ...chat, adapterId }] : [],
    )
    return { workspace, toResume }
  }

  return {
    listSources: () => sources.filter((source) => source.detect()).map(({ id, label }) => ({ id, label })),

    async listWorkspaces(sourceId) {
      // Taken once, so that all workspaces of this listing share it.
      const discover = options.discoverChats()
      const found = await mapSettledWithConcurrency(await listRaw(sourceId), inspectedAtOnce, (raw) =>
        inspect(raw, discover),
      )
      return found.map((outcome) => {
        // One failed inspection fails the whole listing, unlike in `countImportable`.
        if (outcome.status === 'rejected') throw outcome.reason
        return outcome.value.workspace
      })
    },

    async countImportable(sourceId) {
      const listed = await listRaw(sourceId)
      const tests = await mapSettledWithConcurrency(
        listed,
        inspectedAtOnce,
        (raw) => !raw.archived && !findTask(raw, normalise(raw)) && folderExists(raw.worktreePath),
      )
      // A check that failed counts as not importable.
      const importable = tests.filter((test) => test.status === 'fulfilled' && test.value).length
      if (!counted.has(sourceId)) {
        counted.add(sourceId)
        options.track?.('importCounted', { sourceId, total: listed.length, importable })
      }
      return importable
    },

    createScope() {
      const discover = options.discoverChats()
      const lists = new Map<string, Promise<Map<string, RawImportWorkspace>>>()
      const find: ImportScope['find'] = async (sourceId, key) => {
        // Stores the promise rather than its result, so that calls arriving during the read share
        // it.
        const list = lists.getOrInsertComputed(sourceId, () => {
          const reading = listRaw(sourceId).then((all) => new Map(all.map((raw) => [raw.key, raw])))
          // Forgets a failed read, so that the next call tries again. Those already waiting still
          // get the error.
          reading.catch(() => lists.delete(sourceId))
          return reading
        })
        return (await list).get(key)
      }
      return {
        discover,
        find,
        async prefetch(sourceId, key) {
          if (!discover) return
          try {
            const raw = await find(sourceId, key)
            // The result is dropped here; the import calls `discover` again through the same
            // scope.
            if (raw && !raw.archived) await findChats(raw, discover)
          } catch (err) {
            logger.warn('import: prefetch failed', { sourceId, key, err })
          }
        },
      }
    },

    async importWorkspace(sourceId, key, scope) {
      const raw = await scope.find(sourceId, key)
      if (!raw) return { kind: 'skipped', reason: 'notFound' }
      // Looks for the task again, so a workspace imported since it was listed is skipped rather
      // than imported twice.
      const { workspace, toResume } = await inspect(raw, scope.discover)
      if (workspace.status === 'archived') return { kind: 'skipped', reason: 'archived' }
      if (workspace.status === 'imported') return { kind: 'skipped', reason: 'alreadyImported' }
      if (workspace.status === 'missing-folder') return { kind: 'skipped', reason: 'folderMissing' }
      try {
        return { kind: 'imported', ...(await options.createTask({ ...raw, sourceLabel: labelOf(sourceId) }, toResume)) }
      } catch (err) {
        logger.error('import: item failed', { sourceId, kind: 'workspace', key, err })
        // Returned rather than thrown, so that the caller can go on with the other workspaces.
        return { kind: 'failed', title: raw.title, message: errorMessage(err) }
      }
    },
  }
}
