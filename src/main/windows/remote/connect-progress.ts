import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'

/** Which connection a window waits for. */
export interface ConnectInfo {
  configId: string
  name?: string
  /** The connect is for the window itself, and not for one that it opens. */
  ownWindow?: boolean
  reason?: 'deep-link'
}

/** Tells pages how far their connections are, and knows the restores that can be given up. */
export interface ConnectProgress<Progress> {
  emit(windowId: number, info: ConnectInfo, progress: Progress): void
  get(windowId: number): (ConnectInfo & { progress: Progress }) | undefined
  forget(windowId: number): void
  /** Forgets a window's progress; with a `configId`, only that of the connection. */
  clear(windowId: number, configId?: string): void
  /** `pick` is asked at each step: the window that waits may change. @uncalled */
  sink(pick: () => number | undefined, info: ConnectInfo): (progress: Progress) => void
  /** @uncalled */
  sinkEach(pick: () => Iterable<number>, info: ConnectInfo): (progress: Progress) => void
  /** @uncalled */
  registerRestoreAttempt(controller: AbortController, configId: string): () => void
  /** Answers whether there was one. */
  cancelRestoreAttempts(configId?: string): boolean
}

export function createConnectProgress<Progress>(windows: () => readonly ShellWindow[]): ConnectProgress<Progress> {
  const latest = new Map<number, ConnectInfo & { progress: Progress }>()
  const attempts = new Map<AbortController, string>()
  const findPage = (windowId: number) => windows().find(({ id, destroyed }) => id === windowId && !destroyed)?.page

  const emit = (windowId: number, info: ConnectInfo, progress: Progress) => {
    const page = findPage(windowId)
    if (!page) return
    latest.set(windowId, { ...info, progress })
    page.send(windowEvents.connectProgress, { windowId, ...info, progress })
  }

  return {
    emit,
    get: (windowId) => latest.get(windowId),
    forget: (windowId) => void latest.delete(windowId),
    clear(windowId, configId) {
      const stored = latest.get(windowId)
      if (!stored || stored.configId !== (configId ?? stored.configId)) return
      latest.delete(windowId)
      findPage(windowId)?.send(windowEvents.connectProgress, { windowId, progress: null })
    },
    sink: (pick, info) => (progress) => {
      const windowId = pick()
      if (windowId !== undefined) emit(windowId, info, progress)
    },
    sinkEach: (pick, info) => (progress) => {
      for (const windowId of pick()) emit(windowId, info, progress)
    },
    registerRestoreAttempt(controller, configId) {
      attempts.set(controller, configId)
      return () => void attempts.delete(controller)
    },
    cancelRestoreAttempts(configId) {
      const running = [...attempts].filter(([{ signal }, id]) => !signal.aborted && id === (configId ?? id))
      for (const [controller] of running) controller.abort()
      return running.length > 0
    },
  }
}
