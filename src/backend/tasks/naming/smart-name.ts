/*
 * Asks a model for names: in the background for new tasks, and on request for a title or a branch.
 * All three ways go through `generate`, which sets a time limit and turns failures into a result
 * with a null title. Only the background way announces its progress, tracks its outcome and
 * renames the task; the suggestions just return their text.
 */
import { rejectOnAbort } from '#common/async/cancellation.ts'
import type { BranchNameInput } from '#common/tasks/launch.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { conventionalBranchName, generateBranchName } from '../places/branch-names.ts'
import type { TaskParts } from '../service/task-parts.ts'
import { collectResourceLabels } from './resource-labels.ts'
import type { NamingFallback, NamingRequest, TaskNamer } from './task-namer.ts'

const defaultTimeLimitMs = 15_000

/** Names tasks with a model. Nothing here fails: without a new title, a task keeps its name. */
export interface SmartNaming {
  scheduleSmartName: (request: NamingRequest & { taskId: string }) => void
  suggestName: (taskId: string) => Promise<string | null>
  /** Suggests a branch name, with the repository's prefix. */
  suggestBranchName: (input: BranchNameInput) => Promise<string | null>
}

interface NamingContext extends Pick<TaskParts, 'db' | 'events' | 'logger' | 'track'> {
  namer: TaskNamer
  /** Whether a model is configured, and the person wants it to name new tasks. */
  isEnabled: () => boolean
  renameTask: (taskId: string, name: string) => Promise<unknown>
  reportAiError: (err: unknown) => void
  /** How the repository names its branches; null when that can't be told, and without a model. */
  readBranchConventions: (repoId: string) => Promise<string | null>
  timeLimitMs?: number
}

export function smartNameTask(context: NamingContext): SmartNaming {
  const { db, events, namer, track, timeLimitMs = defaultTimeLimitMs } = context
  const logger = context.logger.child('smart-name')
  // Shared by all background runs, so that a lasting failure is told once and not for each new
  // task.
  let lastFailure: string | undefined

  async function generate(request: NamingRequest) {
    const limit = new AbortController()
    const { signal } = limit
    // The timer is detached with `unref`, so a pending name doesn't keep the process alive.
    const timer = setTimeout(() => limit.abort(), timeLimitMs).unref()
    // The first reason wins: one that the namer has reported is not replaced by `timeout` or
    // `error`.
    let reason: NamingFallback | 'timeout' | 'error' | undefined
    try {
      // Ends the wait at the limit even if the namer doesn't heed the signal.
      const title = await rejectOnAbort(
        namer.generate({ ...request, signal, onFallback: (why) => (reason ??= why) }),
        signal,
      )
      return { title, reason: reason ?? 'empty-reply' }
    } catch (err) {
      // Whatever is thrown after the abort counts as a timeout, and is not passed to
      // `reportAiError`.
      if (signal.aborted) {
        return { title: null, reason: reason ?? 'timeout', failure: 'The model gave no answer in time.' }
      }
      logger.debug('generation failed', { taskId: request.taskId, err })
      context.reportAiError(err)
      return { title: null, reason: reason ?? 'error', failure: errorMessage(err) }
    } finally {
      clearTimeout(timer)
    }
  }

  async function rename(request: NamingRequest & { taskId: string }): Promise<void> {
    const { taskId } = request
    // Remembered for the comparison after the model's answer, which may take seconds. A task
    // without a name entry ends here, before the first event, so that no `active: true` stays
    // without its counterpart.
    const nameBefore = db.getTaskName(taskId)
    if (nameBefore === undefined) return
    events.emit('task-name-generating', { taskId, active: true })
    let news: string | undefined
    try {
      const startedAt = Date.now()
      const { title, reason, failure } = await generate(request)
      // A success has no failure, so it resets the memory: after "A", "A", success, "A", the first
      // and the last are told.
      if (failure !== lastFailure) news = failure
      lastFailure = failure
      const outcome: Record<string, string> = title ? { outcome: 'ai' } : { outcome: 'fallback', reason }
      track?.('taskNamingResolved', { taskId, kind: 'title', ...outcome, durationMs: Date.now() - startedAt })
      // Whoever renamed it meanwhile knew better.
      if (title && !db.isClosed() && db.getTaskName(taskId) === nameBefore) await context.renameTask(taskId, title)
    } finally {
      events.emit('task-name-generating', { taskId, active: false, ...(news && { failure: news }) })
    }
  }

  return {
    scheduleSmartName(request) {
      // Only this way asks `isEnabled`. The suggestions run on request, whatever it says.
      if (request.prompt.trim() === '' || !context.isEnabled()) return
      rename(request).catch((err: unknown) => logger.warn('a task was not renamed', { taskId: request.taskId, err }))
    },
    async suggestName(taskId) {
      const task = db.getTaskSummary(taskId)
      if (!task) return null
      const links = task.links.map(({ link }) => link)
      const resourceLabels = collectResourceLabels(db, task.worktreeEntries, undefined, links)
      // A task without a prompt is described by its present name. If there are no labels either,
      // the model isn't called.
      const prompt = task.prompt.trim() || task.name.trim()
      return prompt === '' && resourceLabels.length === 0
        ? null
        : (await generate({ taskId, prompt, resourceLabels })).title
    },
    async suggestBranchName({ prompt, taskId, repoId, identifier }) {
      if (prompt.trim() === '') return null
      const resourceLabels = collectResourceLabels(db, repoId ? [{ repoId }] : [])
      // Without conventions the model is asked for a title, and the branch name is then built from
      // that title.
      const branchConventions = (repoId && (await context.readBranchConventions(repoId))) || undefined
      const { title } = await generate({ taskId, prompt, resourceLabels, branchConventions })
      if (title === null) return null
      const conventional = branchConventions && conventionalBranchName(db, title, repoId, identifier)
      // Also reached when the conventions yield no usable name. A branch for no task yet gets the
      // id `new`.
      return conventional || generateBranchName(db, { id: taskId ?? 'new', name: title }, repoId, identifier)
    },
  }
}
