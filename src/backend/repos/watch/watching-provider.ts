/** `overflow`: the watcher runs but has lost events. Every state but `reliable` means polling. */
export type Reliability = 'reliable' | 'overflow' | 'unwatchable'

export interface FileEvent {
  /** Absolute. */
  path: string
  /** `overflow`: events were lost, and everything below the watched path must be read again. */
  reason: 'create' | 'change' | 'delete' | 'overflow'
}

export interface WatcherOptions {
  /** Relative paths or globs that are not watched. */
  excludes: readonly string[]
  /** Tells only of what came or went, and is `unwatchable` once events were lost, instead of looking for all that is there. */
  namesOnly?: boolean
  /** Once, when later changes will be reported. */
  onDidStart(): void
  /** A watcher begins as `reliable`. This may be called before `createWatcher` returns. */
  onDidChangeReliability(reliability: Reliability): void
}

export interface Watcher {
  dispose(): void
}

/** Watches whole folder trees. */
export interface WatchingProvider {
  /** Whether `onDidStart` is ever called. */
  readonly callsOnDidStart: boolean
  /** `pattern` is a glob of the paths to report. */
  createWatcher(path: string, pattern: string, onEvent: (event: FileEvent) => void, options: WatcherOptions): Watcher
  /** Once every watcher has been told what happened before the call, as far as the system has reported it. */
  whenTold(): Promise<void>
}
