import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

const tickMs = 15_000
const minuteMs = 60_000
const hourMs = 60 * minuteMs

export interface IdleWatchdogSettings {
  enabled: boolean
  /** How long the server runs without clients and without work. */
  timeoutMinutes: number
  /** How long it runs without clients, even if something works. */
  maxActiveHours: number
}

export interface IdleWatchdogOptions {
  getClientCount: () => number
  hasActiveAgents: () => boolean
  hasBusyTerminals: () => boolean | Promise<boolean>
  hasRemoteAccess: () => boolean
  /** Answers the settings, which are read again at every tick. */
  getSettings: () => IdleWatchdogSettings
  shutdown: () => unknown
  logger: ScopedLogger
}

/** Stops a server that nobody uses any more, once. Answers a function that ends the watch. */
export function createIdleWatchdog(options: IdleWatchdogOptions): () => void {
  const { getClientCount, hasActiveAgents, hasBusyTerminals, hasRemoteAccess, getSettings, shutdown, logger } = options
  let unattendedSince: number | null = null
  let idleSince: number | null = null
  let isOver = false
  let isTicking = false

  function isSuppressed(): boolean {
    if (getSettings().enabled && getClientCount() === 0 && !hasRemoteAccess()) return false
    unattendedSince = idleSince = null
    return true
  }

  async function fire(message: string, fields: Record<string, number>) {
    isOver = true
    logger.info(message, fields)
    try {
      await shutdown()
    } catch (err) {
      logger.error('idle shutdown failed', { err })
    }
  }

  async function check() {
    if (isSuppressed()) return
    unattendedSince ??= Date.now()
    const isBusy = hasActiveAgents() || (await hasBusyTerminals())
    // Somebody may have come back while the terminals were asked.
    if (isOver || isSuppressed()) return
    const now = Date.now()
    const { timeoutMinutes, maxActiveHours } = getSettings()
    if (isBusy) {
      idleSince = null
      const unattendedMs = now - unattendedSince
      if (unattendedMs < maxActiveHours * hourMs) return
      const unattendedHours = Math.round(unattendedMs / hourMs)
      await fire('active maximum reached, shutting down', { unattendedHours, maxActiveHours })
    } else if (idleSince === null) {
      idleSince = now
    } else if (now - idleSince >= timeoutMinutes * minuteMs) {
      const idleMinutes = Math.round((now - idleSince) / minuteMs)
      await fire('idle threshold reached, shutting down', { idleMinutes, timeoutMinutes })
    }
  }

  const timer = setInterval(async () => {
    if (isOver || isTicking) return
    isTicking = true
    try {
      await check()
    } catch (err) {
      logger.warn('idle watchdog tick failed', { err })
    } finally {
      isTicking = false
    }
  }, tickMs)
  timer.unref()

  return () => {
    isOver = true
    clearInterval(timer)
  }
}
