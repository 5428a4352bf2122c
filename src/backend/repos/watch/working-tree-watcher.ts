import type { IgnoreFilter } from '#backend/git/ignore/ignore-filter.ts'
import { ancestorsOf, pathBelow } from '#backend/git/paths.ts'
import type { GitDirPoller, PollTarget } from './git-dir-poller.ts'
import type { FileEvent, Reliability, Watcher, WatchingProvider } from './watching-provider.ts'

export interface WorkingTreeSources {
  watchingProvider: WatchingProvider
  getIgnoreFilter(repoPath: string): IgnoreFilter
  /** Relative paths of the ignored folders. */
  getIgnoredDirectories(repoPath: string): Promise<readonly string[]>
}

export interface WorkingTreeListener {
  /** Without a path, anything may have changed. */
  onChanged(path?: string): void
  /** A `.gitignore` file changed. */
  onIgnoreRulesChanged(): void
  onReliabilityChanged(): void
}

interface NativeWatch {
  watcher?: Watcher
  excluded: ReadonlySet<string>
  reliability: Reliability
  starting: boolean
}

const defaultExcludes = ['.git', '**/.git']
const refreshDelayMs = 1000
/** The last list of each filter, for when the working tree is watched again. */
const keptIgnoredDirectories = new WeakMap<IgnoreFilter, readonly string[]>()

const covers = (folders: ReadonlySet<string>, folder: string) =>
  folders.has(folder) || ancestorsOf(folder).some((ancestor) => folders.has(ancestor))

/** Watches one working tree without its ignored folders, which it learns of as they appear. Polls where it can't watch. */
export class WorkingTreeWatcher {
  readonly #repoPath: string
  readonly #sources: WorkingTreeSources
  readonly #poller: GitDirPoller
  readonly #listener: WorkingTreeListener
  /** Ignored folders met in events: those to be excluded next, and those that git's list will never hold. */
  readonly #unpruned = new Set<string>()
  readonly #unprunable = new Set<string>()
  #filter: IgnoreFilter
  #current: NativeWatch | undefined
  /** Goes on reporting until the one that replaces it has started. */
  #retiring: NativeWatch | undefined
  #pollTarget: PollTarget | undefined
  #refreshTimer: NodeJS.Timeout | undefined
  #reading = false
  #rereadQueued = false
  #disposed = false

  constructor(repoPath: string, sources: WorkingTreeSources, poller: GitDirPoller, listener: WorkingTreeListener) {
    this.#repoPath = repoPath
    this.#sources = sources
    this.#poller = poller
    this.#listener = listener
    this.#filter = sources.getIgnoreFilter(repoPath)
    const kept = keptIgnoredDirectories.get(this.#filter)
    // Without a list it waits for one: on Linux the folders of dependencies alone can use up all watches.
    if (kept) this.#watch(kept)
    void this.#refresh()
  }

  /** Until the first watcher has said that it started, or that it can't. */
  get isStarting(): boolean {
    return !this.#current || (this.#current.starting && !this.#retiring && !this.isUnwatchable)
  }

  get isUnwatchable(): boolean {
    return this.#current?.reliability === 'unwatchable'
  }

  refreshIgnoreRules(): void {
    this.#filter = this.#sources.getIgnoreFilter(this.#repoPath)
    void this.#filter.refresh()
    this.#unprunable.clear()
    this.#requestRefresh()
  }

  dispose(): void {
    this.#disposed = true
    clearTimeout(this.#refreshTimer)
    this.#pollTarget?.stop()
    this.#current?.watcher?.dispose()
    this.#retire()
  }

  #watch(folders: readonly string[]) {
    const { watchingProvider } = this.#sources
    const previous = this.#current
    const excluded = new Set(folders)
    if (previous?.excluded.symmetricDifference(excluded).size === 0) return
    // What lay in a folder that is no longer excluded has changed unseen.
    const missedChanges =
      !previous || previous.starting || previous.excluded.values().some((each) => !covers(excluded, each))
    const next: NativeWatch = { excluded, reliability: 'reliable', starting: watchingProvider.callsOnDidStart }
    const onDidStart = () => {
      next.starting = false
      if (this.#current !== next) return
      this.#retire()
      if (missedChanges) this.#listener.onChanged()
    }
    const onDidChangeReliability = (reliability: Reliability) => {
      next.reliability = reliability
      if (this.#current !== next) return
      this.#followReliability()
      this.#listener.onChanged()
    }
    try {
      const options = { excludes: [...defaultExcludes, ...folders], onDidStart, onDidChangeReliability }
      next.watcher = watchingProvider.createWatcher(this.#repoPath, '**', (event) => this.#onEvent(event), options)
    } catch {
      if (previous) return
      next.reliability = 'unwatchable'
    }
    this.#retire()
    this.#retiring = previous
    this.#current = next
    this.#followReliability()
    if (!next.starting) onDidStart()
  }

  #retire() {
    this.#retiring?.watcher?.dispose()
    this.#retiring = undefined
  }

  #followReliability() {
    if (this.#current?.reliability === 'reliable') {
      this.#pollTarget?.stop()
      this.#pollTarget = undefined
    } else {
      this.#retire()
      this.#pollTarget ??= this.#poller.pollWorkingTree(this.#repoPath, () => this.#listener.onChanged())
    }
    this.#listener.onReliabilityChanged()
  }

  #onEvent({ path: absolutePath, reason }: FileEvent) {
    if (reason === 'overflow') {
      this.refreshIgnoreRules()
      return this.#listener.onChanged()
    }
    const path = pathBelow(this.#repoPath, absolutePath)
    if (!path) return
    const ignoredFolder = ancestorsOf(path).find((folder) => this.#filter.isIgnored(`${folder}/`))
    if (ignoredFolder !== undefined) return this.#noteIgnoredFolder(ignoredFolder)
    if (/(?:^|\/)\.gitignore$/.test(path)) this.#listener.onIgnoreRulesChanged()
    if (!this.#filter.isIgnored(path)) this.#listener.onChanged(path)
  }

  #noteIgnoredFolder(folder: string) {
    if (this.#unpruned.has(folder) || this.#unprunable.has(folder)) return
    this.#unpruned.add(folder)
    this.#requestRefresh()
  }

  #requestRefresh() {
    if (this.#reading) this.#rereadQueued = true
    else this.#refreshTimer ??= setTimeout(() => void this.#refresh(), refreshDelayMs).unref()
  }

  async #refresh() {
    this.#refreshTimer = undefined
    this.#reading = true
    const [filter, met] = [this.#filter, [...this.#unpruned]]
    const [folders] = await Promise.all([
      this.#sources.getIgnoredDirectories(this.#repoPath).catch(() => undefined),
      filter.ready,
    ])
    this.#reading = false
    if (this.#disposed) return
    if (folders) keptIgnoredDirectories.set(filter, folders)
    if (folders || !this.#current) this.#watch(folders ?? [])
    for (const folder of met) {
      this.#unpruned.delete(folder)
      if (folders && !covers(new Set(folders), folder)) this.#unprunable.add(folder)
    }
    if (this.#rereadQueued) this.#requestRefresh()
    this.#rereadQueued = false
  }
}
