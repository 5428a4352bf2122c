import { stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { BackendEventPayloads } from '#contract/event-payloads.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createKeyedDebouncer } from '../library/keyed-debouncer.ts'
import { classifyWatchError, watchFolder } from './plain-watch.ts'

/** Announces `file-changed` for the files that pages show. */
export interface OpenFileWatch {
  /**
   * Replaces what a lease watches; no paths end it. A page that vanishes says nothing, so a lease runs out unless it is
   * set again within `leaseMs`. When this settles, every later change is announced.
   */
  setFileWatch(
    leaseId: string,
    paths: readonly string[],
    previewPaths?: readonly string[],
  ): Promise<{ leaseMs: number }>
  dispose(): void
}

interface Options {
  events: BackendEventEmitter
  logger: ScopedLogger
  /** The agent session that wrote the file last. */
  writerOf: (path: string) => string | null
}

type FileState = Pick<BackendEventPayloads['file-changed'], 'exists' | 'sizeBytes' | 'mtimeMs'>

interface WatchedFile {
  /** What pages were told, or found when they began to watch. */
  known: Promise<FileState | undefined>
  /** When a `git-changed` last named it. */
  gitAnnouncedAt?: number
}

const leaseMs = 90_000
const maxLeases = 200
const folderRetryMs = 1000

export function createOpenFileWatch({ events, logger, writerOf }: Options): OpenFileWatch {
  const leases = new Map<string, { realPaths: readonly string[]; expiry: NodeJS.Timeout }>()
  /** The watched files by real path. */
  const files = new Map<string, WatchedFile>()
  /** The folder is watched, not the file: an editor saves by renaming a new file over the old one. */
  const folders = new Map<string, () => void>()
  const settling = createKeyedDebouncer({ emit: announceIfChanged, debounceMs: 100, maxWaitMs: 1000 })

  async function readState(path: string): Promise<FileState | undefined> {
    try {
      const { size, mtimeMs } = await stat(path)
      return { exists: true, sizeBytes: size, mtimeMs }
    } catch (err) {
      if (classifyWatchError(err) === 'missing') return { exists: false, sizeBytes: 0, mtimeMs: 0 }
      logger.debug('could not look at a watched file', { path, err })
      return undefined
    }
  }

  function announceIfChanged(path: string) {
    const file = files.get(path)
    if (!file) return
    file.known = file.known.then(async (known) => {
      const state = await readState(path)
      if (!state || files.get(path) !== file) return known
      if (state.exists === known?.exists && state.sizeBytes === known.sizeBytes && state.mtimeMs === known.mtimeMs)
        return known
      const gitAnnounced = state.exists && (file.gitAnnouncedAt ?? 0) >= Math.floor(state.mtimeMs)
      events.emit('file-changed', { path, ...state, changedBySessionId: writerOf(path), gitAnnounced })
      return state
    })
  }

  function arm(folder: string) {
    const lookAtAll = () => files.keys().forEach((path) => dirname(path) === folder && settling.notify(path))
    const retry = () => {
      const timer = setTimeout(() => {
        arm(folder)
        lookAtAll()
      }, folderRetryMs).unref()
      folders.set(folder, () => clearTimeout(timer))
    }
    const onEvent = (name: string | undefined) => {
      if (name === undefined) lookAtAll()
      else if (files.has(join(folder, name))) settling.notify(join(folder, name))
    }
    try {
      folders.set(folder, watchFolder(folder, { onEvent, onLost: retry }))
    } catch {
      // Until the folder is there and can be watched, the retries are the polling.
      retry()
    }
  }

  function followLeases() {
    const wanted = new Set(leases.values().flatMap(({ realPaths }) => realPaths))
    const wantedFolders = new Set(wanted.values().map((path) => dirname(path)))
    for (const path of files.keys()) if (!wanted.has(path)) files.delete(path)
    for (const [folder, close] of folders) {
      if (wantedFolders.has(folder)) continue
      close()
      folders.delete(folder)
    }
    for (const folder of wantedFolders) if (!folders.has(folder)) arm(folder)
    for (const path of wanted) if (!files.has(path)) files.set(path, { known: readState(path) })
  }

  function setLease(leaseId: string, realPaths: readonly string[]) {
    clearTimeout(leases.get(leaseId)?.expiry)
    if (realPaths.length === 0) leases.delete(leaseId)
    else leases.set(leaseId, { realPaths, expiry: setTimeout(() => setLease(leaseId, []), leaseMs).unref() })
    followLeases()
  }

  /** Who writes a file for a page announces it itself; the watcher must not say it again. */
  function onAnnounced({ path, exists, sizeBytes, mtimeMs }: BackendEventPayloads['file-changed']) {
    const file = files.get(path)
    if (file) file.known = file.known.then(() => ({ exists, sizeBytes, mtimeMs }))
  }

  function onGitChanged({ repoPath, paths = [] }: GitChangedEvent) {
    for (const path of files.size > 0 ? paths : []) {
      const file = files.get(resolve(repoPath, path))
      if (file) file.gitAnnouncedAt = Date.now()
    }
  }

  events.on('file-changed', onAnnounced)
  events.on('git-changed', onGitChanged)

  return {
    async setFileWatch(leaseId, paths, previewPaths = []) {
      const realPaths = [...paths, ...previewPaths].map((path) => realPathSoFar(resolve(path)))
      if (realPaths.length > 0 && !leases.has(leaseId) && leases.size >= maxLeases) {
        throw new CodedError('too_many_file_watches', 'Too many views are watching files.', { kind: 'conflict' })
      }
      setLease(leaseId, realPaths)
      await Promise.all(realPaths.flatMap((path) => files.get(path)?.known ?? []))
      return { leaseMs }
    },
    dispose() {
      events.off('file-changed', onAnnounced)
      events.off('git-changed', onGitChanged)
      settling.dispose()
      for (const leaseId of leases.keys()) setLease(leaseId, [])
    },
  }
}
