import type { PageVisibility } from '../cache/page-visibility.ts'
import { pageLog } from '../diagnostics/page-log.ts'

/** What a server says of its build. `legacy`: it is too old to say anything. */
export type ServerBuildReport = { legacy: true } | { legacy?: false; buildId: string | null }

export interface BuildReloadOptions {
  /** The build that this page belongs to; null when it has none, as in development. */
  pageBuild: string | null
  clock: {
    now(): number
    setTimeout(run: () => void, delayMs: number): number
    clearTimeout(timer: number): void
  }
  visibility: PageVisibility
  /** Whether somebody is at the page. */
  isAttended: () => boolean
  /** Something would be lost or cut short with the page. */
  isNeeded: () => boolean
  input: { isComposing(): boolean; lastInputAt(): number }
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
  /** Answers whether the page is on its way out. */
  reload: () => Promise<boolean>
}

export interface BuildReloadGuard {
  serverBuild(report: ServerBuildReport): void
  connectionLost(): void
  dispose(): void
}

const legacyBuild = 'legacy'
const quietMs = 3000
const retryMs = 60_000
/** A second reload for the same build within this time would find the same old page. */
const loopWindowMs = 10 * 60_000
const markerPrefix = 'orvane.reloadedForBuild:'

/** Loads the page anew when its server has become another build, at a moment when that disturbs nobody. */
export function createBuildReloadGuard({
  pageBuild,
  clock,
  visibility,
  isAttended,
  isNeeded,
  input,
  storage,
  reload,
}: BuildReloadOptions): BuildReloadGuard {
  let knownBuild = pageBuild
  let target: string | null = null
  let isDone = false
  let isReloading = false
  let stopWaiting = () => {}

  function cancel() {
    target = null
    stopWaiting()
  }

  function aim(build: string) {
    if (build === target) return
    cancel()
    target = build
    schedule()
  }

  function wait(delayMs: number) {
    const timer = clock.setTimeout(schedule, delayMs)
    stopWaiting = () => clock.clearTimeout(timer)
  }

  function schedule() {
    stopWaiting()
    stopWaiting = () => {}
    if (isDone || isReloading || target === null) return
    if (!visibility.isVisible()) {
      stopWaiting = visibility.onVisible(() => {
        stopWaiting()
        void attempt()
      })
      return
    }
    const sinceInputMs = clock.now() - input.lastInputAt()
    if (!isAttended()) void attempt()
    else if (input.isComposing()) wait(quietMs)
    else if (sinceInputMs < quietMs) wait(quietMs - sinceInputMs)
    else void attempt()
  }

  async function attempt() {
    if (isNeeded()) return wait(quietMs)
    const marker = markerPrefix + target
    const before = storage.getItem(marker)
    const sinceReloadMs = before === null ? Infinity : clock.now() - Number(before)
    if (sinceReloadMs >= 0 && sinceReloadMs < loopWindowMs) {
      const message =
        'Server build still differs from the page right after reloading onto it; skipping further reloads to avoid a loop'
      pageLog('startup', message, { source: 'caught' }, 'warn')
      return cancel()
    }
    storage.setItem(marker, String(clock.now()))
    isReloading = true
    isDone = await reload().catch(() => false)
    isReloading = false
    if (isDone) return
    if (before === null) storage.removeItem(marker)
    else storage.setItem(marker, before)
    if (target !== null) wait(isNeeded() ? quietMs : retryMs)
  }

  return {
    serverBuild(report) {
      if (report.legacy) {
        if (knownBuild !== null) aim(legacyBuild)
      } else if (report.buildId === null || report.buildId === knownBuild) cancel()
      else if (knownBuild === null) knownBuild = report.buildId
      else aim(report.buildId)
    },
    connectionLost: cancel,
    dispose() {
      cancel()
      isDone = true
    },
  }
}
