import { existsSync, watch as watchFolder } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { readProfilesState } from './profiles-state.ts'
import { buildProfilesSnapshot } from './snapshot.ts'

/** Keeps the snapshot of an instance in step with the file that all share. */
export interface ProfilesTracker {
  get(): ProfilesSnapshot
  refresh(): void
  dispose(): void
}

export interface ProfilesTrackerOptions {
  root: string
  current: string | null
  isRunning: (dataFolder: string) => boolean
  /** Hears of changes from then on; answers how to stop. */
  watch: (root: string, onChange: () => void) => () => void
  onChange: (snapshot: ProfilesSnapshot) => void
}

export function createProfilesTracker(options: ProfilesTrackerOptions): ProfilesTracker {
  const { root, current, isRunning, watch, onChange } = options
  const build = () => buildProfilesSnapshot(readProfilesState(root), root, current, isRunning)
  let snapshot = build()
  let stop: (() => void) | undefined

  const update = () => {
    const next = build()
    if (isDeepStrictEqual(next, snapshot)) return
    snapshot = next
    onChange(next)
  }
  const watchRoot = () => {
    if (existsSync(root)) stop ??= watch(root, update)
  }

  watchRoot()
  return {
    get: () => snapshot,
    refresh() {
      watchRoot()
      update()
    },
    dispose: () => stop?.(),
  }
}

export interface DirWatchSetOptions {
  /** The folders to watch as of now. */
  dirs: () => readonly string[]
  onChange: () => void
  debounceMs?: number
  setTimer?: (run: () => void, delayMs: number) => unknown
  clearTimer?: (timer: unknown) => void
  /** `onEnd`: the folder is gone, or can no longer be watched. Throws when it can't be from the start. */
  watch?: (dir: string, onEvent: () => void, onEnd: () => void) => () => void
}

/** Watches a changing set of folders. Many events in a row are one change. */
export function createDirWatchSet({
  dirs,
  onChange,
  debounceMs = 100,
  setTimer = (run, delayMs) => setTimeout(run, delayMs).unref(),
  clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout),
  watch = watchDir,
}: DirWatchSetOptions): { sync(): void; dispose(): void } {
  const watches = new Map<string, () => void>()
  let timer: unknown

  const changed = () => {
    clearTimer(timer)
    timer = setTimer(onChange, debounceMs)
  }
  const open = (dir: string) => {
    try {
      watches.set(
        dir,
        watch(dir, changed, () => void watches.delete(dir)),
      )
    } catch {
      // The next `sync` tries again.
    }
  }
  const sync = () => {
    const wanted = new Set(dirs())
    for (const [dir, stop] of watches) {
      if (wanted.has(dir)) continue
      watches.delete(dir)
      stop()
    }
    for (const dir of wanted) if (!watches.has(dir)) open(dir)
  }

  sync()
  return {
    sync,
    dispose() {
      clearTimer(timer)
      for (const stop of watches.values()) stop()
      watches.clear()
    },
  }
}

function watchDir(dir: string, onEvent: () => void, onEnd: () => void): () => void {
  const watcher = watchFolder(dir, { persistent: false }, (kind, name) => {
    onEvent()
    // On Linux a folder that goes reports itself, and its watch hears no more of one that takes its place.
    if (kind === 'rename' && name !== null && !existsSync(dir)) end()
  })
  const end = () => {
    watcher.close()
    onEnd()
  }
  watcher.on('error', end)
  return () => watcher.close()
}
