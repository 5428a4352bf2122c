/*
 * Works through chosen workspaces and automations in one loop that handles a single item at a
 * time. A request adds items to the current run or opens a new one; the loop takes the oldest run
 * first and, within it, retries before new items. Each outcome changes the run's private record,
 * and a copy of that record is then kept, announced and handed out. Calls from outside only change
 * the queues and flags and wake the loop, which looks at them between two items.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type {
  ImportFailure,
  ImportItemKind,
  ImportRequest,
  ImportRun,
  ImportRunApp,
  ImportSourceInfo,
} from '#common/onboarding/import.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { TrackUsage } from '#contract/usage-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ImportItemOutcome, ImportScope, ImportWorkspaces } from './import-workspaces.ts'

/** Imports what people choose, one item at a time, in one run at a time. Each change of the run is announced. */
export interface ImportRunner {
  /** Starts a run. While one is on, the new items join it. */
  start(request: ImportRequest): ImportRun
  /**
   * The state that was announced last, also after the run has ended. Null before the first run and
   * after a dismissal.
   */
  current(): ImportRun | null
  /**
   * Ends a run after the item in flight. Like all methods here, it does nothing for a run that isn't the current one.
   */
  stop(runId: string): void
  /** Settles when the item was tried again, whatever came of it. */
  retry(runId: string, sourceId: string, kind: ImportItemKind, key: string): Promise<void>
  /** Forgets a run that has ended. */
  dismiss(runId: string): void
}

/**
 * Its JSON serves as identity in the set of known items, so items must be built with their members
 * in this order.
 */
interface Item {
  sourceId: string
  kind: ImportItemKind
  key: string
}

type ImportOne = (sourceId: string, key: string, scope: ImportScope) => Promise<ImportItemOutcome>

export interface ImportRunnerOptions {
  now: () => number
  newId: () => string
  logger: ScopedLogger
  imports: Pick<ImportWorkspaces, 'createScope' | 'importWorkspace'> & {
    listSources(): ImportSourceInfo[]
    /** Absent where automations can't be imported. */
    importAutomation?: ImportOne
  }
  announce: (run: ImportRun) => void
  /** Aborted when the back end shuts down: what is left waits for the next start. */
  background: AbortSignal
  /** Keeps what a run has still to import, for a start after a crash. Null: nothing. */
  keepRemaining: (runId: string, remaining: ImportRequest | null) => void
  /**
   * Called for each source at the end of a run. Retries after that are not reported.
   */
  track: TrackUsage | undefined
}

/** The result for a source without any workspaces. */
const noWorkspaces = {
  selected: 0,
  imported: 0,
  /** How many were passed over, those that failed among them. */
  skipped: 0,
  alreadyImported: 0,
  folderMissing: 0,
  archived: 0,
  notFound: 0,
  errored: 0,
  chatsResumed: 0,
  chatsFailed: 0,
}
type ImportSourceStats = typeof noWorkspaces & { startedFrom: ImportRequest['origin'] }

type Writable<T> = { -readonly [Member in keyof T]: T[Member] }

interface Job {
  /**
   * Changed in place while the run goes on; what leaves the runner are copies of it.
   */
  record: Writable<ImportRun> & { apps: ImportRunApp[]; failures: ImportFailure[] }
  /** The state of the run that pages were told last. */
  announced: ImportRun
  /** The items as JSON, in the order in which they are imported. */
  known: Set<string>
  /**
   * Items that were not begun yet. The one in flight has left this list but is still in the known
   * ones.
   */
  pending: Item[]
  /**
   * The first one stays here while it is being tried, so that a second request finds its promise.
   */
  retries: { item: Item; done: PromiseWithResolvers<void> }[]
  stats: Map<string, ImportSourceStats>
  /**
   * How many items at the front of the pending ones were already handed to prefetching.
   */
  prefetched: number
  /**
   * Shared by the items of a run, made when first needed and dropped once the run has ended and no
   * retry is left.
   */
  scope?: ImportScope
}

const prefetchAhead = 4
const prefetchesAtOnce = 2

function remainingOf({ record, known, stats }: Job): ImportRequest | null {
  if (record.state !== 'running' || record.stopRequested) return null
  // Known items are in import order and done counts those tried, so the rest is what remains: with
  // three items and one done, the last two. The item in flight is among them, so a crash doesn't
  // lose it.
  const items = [...known].slice(record.done).map((item) => JSON.parse(item) as Item)
  const keysOf = (of: Item, kind: ImportItemKind) => (of.kind === kind ? [of.key] : [])
  // One entry for each item keeps the order. When such a request is started, entries of the same
  // source are added up again.
  return {
    origin: stats.values().next().value?.startedFrom ?? 'dialog',
    sources: items.map((item) => ({
      sourceId: item.sourceId,
      workspaceKeys: keysOf(item, 'workspace'),
      automationKeys: keysOf(item, 'automation'),
    })),
  }
}

const isSame = (a: Item, b: Item) => a.sourceId === b.sourceId && a.kind === b.kind && a.key === b.key

export function createImportRunner(options: ImportRunnerOptions): ImportRunner {
  const { now, newId, logger, imports, announce, background, keepRemaining, track } = options
  let current: Job | undefined
  /** The runs, the current one last. An earlier one stays until its item in flight and its retries are done. */
  let jobs: Job[] = []
  // Keeps a second loop from starting, which would import two items at once.
  let isWorking = false

  function report(job: Job): void {
    // What failed because of that is to be tried again.
    if (background.aborted) return
    job.record.seq++
    // A copy, since the record goes on changing after pages and callers got this state.
    job.announced = structuredClone(job.record)
    keepRemaining(job.record.id, remainingOf(job))
    // An earlier run may still finish its item or retries, but its state must not replace the
    // newer run on pages.
    if (job === current) announce(job.announced)
  }

  function begin(): Job {
    const record: Job['record'] = {
      id: newId(),
      seq: 0,
      state: 'running',
      stopRequested: false,
      apps: [],
      failures: [],
      skipped: 0,
      tasksCreated: 0,
      chatsResumed: 0,
      automationsAdded: 0,
      done: 0,
      total: 0,
      startedAt: now(),
      finishedAt: null,
    }
    const job: Job = {
      record,
      announced: structuredClone(record),
      known: new Set(),
      pending: [],
      retries: [],
      stats: new Map(),
      prefetched: 0,
    }
    // At the end of the list, so an earlier run completes its item in flight first.
    jobs.push(job)
    return job
  }

  // Adds the items that the run doesn't know yet and tells whether there were some.
  function add({ record, known, pending, stats }: Job, { origin, sources }: ImportRequest): boolean {
    const labels = new Map(imports.listSources().map(({ id, label }) => [id, label]))
    const before = record.total
    for (const { sourceId, workspaceKeys, automationKeys } of sources) {
      const asked = [
        ...workspaceKeys.map((key): Item => ({ sourceId, kind: 'workspace', key })),
        ...(imports.importAutomation ? automationKeys : []).map((key): Item => ({ sourceId, kind: 'automation', key })),
      ]
      // An item stays known after it was tried, so choosing it again in the same run does nothing,
      // even if it failed; that takes a retry. Duplicates within one request fall away too.
      const added = asked.filter((item) => {
        const identity = JSON.stringify(item)
        return !known.has(identity) && known.add(identity)
      })
      if (added.length === 0) continue
      let app = record.apps.find((each) => each.sourceId === sourceId)
      if (!app) {
        app = { sourceId, label: labels.get(sourceId) ?? sourceId, total: 0, done: 0, state: 'waiting' }
        record.apps.push(app)
        // The origin of the request that first brought the source is the one reported for it.
        stats.set(sourceId, { ...noWorkspaces, startedFrom: origin })
      }
      app.total += added.length
      // A source that was through with its items has work again.
      if (app.state === 'done') app.state = 'waiting'
      record.total += added.length
      // The statistics are about workspaces; automations count in the totals of the run alone.
      stats.get(sourceId)!.selected += added.filter(({ kind }) => kind === 'workspace').length
      pending.push(...added)
    }
    return record.total > before
  }

  function prefetch(job: Job, scope: ImportScope): void {
    // The window covers the first four pending items. With five pending and none prefetched it
    // takes four; after the next one is shifted off, three of them are left and one more is taken.
    const next = job.pending.slice(job.prefetched, prefetchAhead)
    job.prefetched += next.length
    const workspaces = next.filter(({ kind }) => kind === 'workspace')
    // Not awaited, so that the item in flight doesn't wait for the ones behind it.
    mapSettledWithConcurrency(workspaces, prefetchesAtOnce, ({ sourceId, key }) => scope.prefetch(sourceId, key)).catch(
      (err: unknown) => logger.warn('import: prefetch failed to start', { err }),
    )
  }

  async function importItem(job: Job, { sourceId, kind, key }: Item): Promise<ImportItemOutcome> {
    // The function is called apart from its object, so implementations must not rely on this.
    const importOne = kind === 'workspace' ? imports.importWorkspace : imports.importAutomation
    if (!importOne) return { kind: 'failed', title: key, message: null }
    try {
      // The scope may have been dropped when the run ended, so a later retry makes a new one.
      return await importOne(sourceId, key, (job.scope ??= imports.createScope()))
    } catch (err) {
      logger.error('import: item failed', { sourceId, kind, key, err })
      // An error becomes an outcome, so one broken item doesn't end the loop for the others.
      return { kind: 'failed', title: key, message: errorMessage(err) }
    }
  }

  function countImported(
    { record, stats }: Job,
    { sourceId, kind }: Item,
    { chatsResumed, chatsFailed }: ImportItemOutcome & { kind: 'imported' },
  ): void {
    // Automations have no chats and no statistics of their own.
    if (kind === 'automation') {
      record.automationsAdded++
      return
    }
    record.tasksCreated++
    record.chatsResumed += chatsResumed
    const counts = stats.get(sourceId)!
    counts.imported++
    counts.chatsResumed += chatsResumed
    counts.chatsFailed += chatsFailed
  }

  async function runItem(job: Job): Promise<void> {
    const { record, stats } = job
    // Expects a pending item. It is taken out before the first wait, because a start may add to
    // the list in the meantime.
    const item = job.pending.shift()!
    // The item that was shifted off was the first of the prefetched ones, if there were any.
    job.prefetched = Math.max(0, job.prefetched - 1)
    const app = record.apps.find(({ sourceId }) => sourceId === item.sourceId)!
    app.state = 'running'
    // Begins before the import is awaited, so the next items are prepared while this one runs.
    prefetch(job, (job.scope ??= imports.createScope()))
    const outcome = await importItem(job, item)

    record.done++
    app.done++
    // Compared after the import, since a start may have raised the total during it.
    if (app.done === app.total) app.state = 'done'
    // An automation counts into a copy that is thrown away, which spares a check at each counter
    // below.
    const counts = item.kind === 'workspace' ? stats.get(item.sourceId)! : { ...noWorkspaces }
    if (outcome.kind === 'imported') countImported(job, item, outcome)
    else counts.skipped++
    if (outcome.kind === 'skipped') {
      record.skipped++
      // The reason of a skip is also the name of its counter.
      counts[outcome.reason]++
    } else if (outcome.kind === 'failed') {
      const { title, message } = outcome
      record.failures.push({ ...item, title, message })
      counts.errored++
    }
    report(job)
  }

  async function runRetry(job: Job): Promise<void> {
    const { record, stats } = job
    // Only looked at here and removed after the attempt, so that asking again meanwhile joins this
    // one.
    const { item, done } = job.retries[0]!
    const outcome = await importItem(job, item)
    job.retries.shift()
    // A retry is accepted only for a listed failure, and only once at a time, so the entry is
    // still there.
    const at = record.failures.findIndex((failure) => isSame(failure, item))
    if (outcome.kind === 'failed') {
      const { title, message } = outcome
      // Replaced in place, so the failure keeps its position in the list.
      record.failures[at] = { ...item, title, message }
    } else {
      record.failures.splice(at, 1)
      const counts = item.kind === 'workspace' ? stats.get(item.sourceId)! : { ...noWorkspaces }
      // Takes back what the failure had counted. From skipped 1 and errored 1, an import leads to
      // 0 and 0 with imported 1; a skip leaves skipped at 1, because the item is still passed
      // over.
      counts.errored--
      if (outcome.kind === 'skipped') {
        record.skipped++
        counts[outcome.reason]++
      } else {
        counts.skipped--
        countImported(job, item, outcome)
      }
    }
    if (record.state !== 'running' && job.retries.length === 0) delete job.scope
    report(job)
    // Comes after the report, so whoever waited finds the new state in current().
    done.resolve()
  }

  // The run stays in the list; the loop removes it on its next turn, when its state is no longer
  // running.
  function end(job: Job): void {
    const { record, stats } = job
    record.state = record.stopRequested ? 'stopped' : 'finished'
    record.finishedAt = now()
    if (job.retries.length === 0) delete job.scope
    report(job)
    for (const { sourceId } of record.apps) {
      const { startedFrom, ...counts } = stats.get(sourceId)!
      // A failure of the usage report must not break the loop, in which other runs may be waiting.
      try {
        track?.('importFinished', { sourceId, ...counts, failed: false, startedFrom, stopped: record.stopRequested })
      } catch (err) {
        logger.warn('import: telemetry failed', { sourceId, err })
      }
    }
  }

  /** Imports the items of all runs. Those that a person asked to retry come first. */
  async function work(): Promise<void> {
    if (isWorking) return
    isWorking = true
    try {
      // A shutdown is noticed between two items; the one in flight is not broken off.
      while (jobs.length > 0 && !background.aborted) {
        const job = jobs[0]!
        const { record, retries, pending } = job
        // One step for each turn, so that a retry, a stop or new items that arrived during the
        // last step are seen before the next.
        if (retries.length > 0) await runRetry(job)
        else if (record.state !== 'running') jobs.shift()
        else if (record.stopRequested || pending.length === 0) end(job)
        else await runItem(job)
      }
    } finally {
      // Nothing is awaited between the last look at the list and this line, so no request can slip
      // in and find the loop still marked as busy.
      isWorking = false
    }
  }

  const workOn = () => void work().catch((err: unknown) => logger.error('import: the run broke off', { err }))
  const named = (runId: string) => (current?.record.id === runId ? current : undefined)

  return {
    start(request) {
      // What comes after a stop would never run in that run.
      const joins = current?.record.state === 'running' && !current.record.stopRequested
      const job = joins ? current! : begin()
      // Set before the report, which announces the current run only.
      current = job
      // A new run is reported even without items; it then ends right away.
      if (add(job, request) || !joins) report(job)
      // Taken before the loop is woken, because that runs at once up to its first wait. A run
      // without items would already be finished in the answer.
      const answer = job.announced
      workOn()
      return answer
    },
    current: () => (current && !current.record.dismissed ? current.announced : null),
    stop(runId) {
      const job = named(runId)
      if (job?.record.state !== 'running' || job.record.stopRequested) return
      // Only a flag: the loop ends the run on its next turn, and the items that are left are not
      // tried.
      job.record.stopRequested = true
      report(job)
      workOn()
    },
    retry(runId, sourceId, kind, key) {
      const item = { sourceId, kind, key }
      const job = named(runId)
      // Only what is listed as failed can be tried again; for anything else there is nothing to
      // wait for.
      if (!job?.record.failures.some((failure) => isSame(failure, item))) return Promise.resolve()
      const waiting = job.retries.find((retry) => isSame(retry.item, item))
      if (waiting) return waiting.done.promise
      const done = Promise.withResolvers<void>()
      job.retries.push({ item, done })
      // A run that has ended has left the list and must return to it for the retry.
      if (!jobs.includes(job)) jobs.push(job)
      workOn()
      return done.promise
    },
    dismiss(runId) {
      const job = named(runId)
      if (!job || job.record.state === 'running') return
      job.record.dismissed = true
      // Announces the dismissal; from then on current() answers null.
      report(job)
    },
  }
}
