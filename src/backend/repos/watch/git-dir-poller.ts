import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { FileSystemGate } from '#backend/git/cache/validation/file-system-gate.ts'
import { ProbedGitDir, type ProbeOptions, type ProbeTools } from '#backend/git/cache/validation/probed-git-dir.ts'
import { RacyReadings } from '#backend/git/cache/validation/racy-readings.ts'
import { diskStats, StatBatcher } from '#backend/git/cache/validation/stat-batcher.ts'

export interface PollingOptions {
  /** A text that changes whenever the working tree does; nothing when it can't be read now. */
  getWorkingTreeFingerprint(repoPath: string): Promise<string | undefined>
  gitDirIntervalMs?: number
  workingTreeIntervalMs?: number
}

export interface PollTarget {
  /** Looks one last time and ends, so that nothing falls between the polling and the watcher that takes over. */
  finish(): void
  stop(): void
}

/** A poll that takes long leaves this many times as long free: a large working tree must not keep a core busy. */
const restFactor = 5

/** Stands in for a watcher that has not started yet, has lost events, or cannot watch. */
export class GitDirPoller {
  readonly #options: PollingOptions
  readonly #tools: ProbeTools

  constructor(options: PollingOptions) {
    const gate = new FileSystemGate(5000, 2)
    this.#options = options
    this.#tools = { gate, stats: new StatBatcher(gate, diskStats), racy: new RacyReadings() }
  }

  /** `onChanged` gets the changed paths of the git directory, or nothing when they can't be told. */
  pollGitDir(options: ProbeOptions, onChanged: (paths: ReadonlySet<string> | undefined) => void): PollTarget {
    const probed = new ProbedGitDir(this.#tools, options)
    let blindLooks = 0
    let looks = 0
    return repeat(this.#options.gitDirIntervalMs ?? 1000, async (isStopped) => {
      const moved = await probed.validate()
      blindLooks = moved ? 0 : blindLooks + 1
      // The first look only remembers, and a folder that stays unreadable is not news each time.
      if (looks++ > 0 && blindLooks <= 2 && moved?.size !== 0 && !isStopped()) onChanged(moved)
    })
  }

  pollWorkingTree(repoPath: string, onChanged: () => void): PollTarget {
    let known: string | undefined
    return repeat(this.#options.workingTreeIntervalMs ?? 3000, async (isStopped) => {
      const fingerprint = await this.#options.getWorkingTreeFingerprint(repoPath).catch(() => undefined)
      if (!fingerprint || isStopped()) return
      if (known !== undefined && known !== fingerprint) onChanged()
      known = fingerprint
    })
  }
}

function repeat(intervalMs: number, poll: (isStopped: () => boolean) => Promise<void>): PollTarget {
  let state: 'polling' | 'finishing' | 'stopped' = 'polling'
  let timer: NodeJS.Timeout | undefined
  const isStopped = () => state === 'stopped'

  async function look() {
    const startedAt = performance.now()
    await poll(isStopped).catch((err: unknown) => Logger.error(err, 'polling a repository failed'))
    if (state !== 'polling') return
    const restMs = Math.max(intervalMs, (performance.now() - startedAt) * restFactor)
    timer = setTimeout(() => (looking = look()), restMs).unref()
  }
  let looking = look()

  return {
    finish() {
      if (state !== 'polling') return
      state = 'finishing'
      clearTimeout(timer)
      void looking.then(look)
    },
    stop() {
      state = 'stopped'
      clearTimeout(timer)
    },
  }
}
