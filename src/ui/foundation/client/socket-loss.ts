/** How long the page has been hidden or visible. */
export interface VisibilityClock {
  hidden: boolean
  /** For how long the page has been hidden, or was when it last was. */
  hiddenMs: number
  /** Since the page became visible. */
  visibleMs: number
}

export function createVisibilityClock(): () => VisibilityClock {
  let since = Date.now()
  let lastHiddenMs = 0
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden) lastHiddenMs = Date.now() - since
    since = Date.now()
  })
  return () => {
    const spanMs = Date.now() - since
    return document.hidden
      ? { hidden: true, hiddenMs: spanMs, visibleMs: 0 }
      : { hidden: false, hiddenMs: lastHiddenMs, visibleMs: spanMs }
  }
}

/** What is known of a lost socket, and of what followed until there was one again. */
export interface SocketLossReport {
  loss: string
  /** Further attempts that opened no socket. */
  dials: number
  /** Further sockets that were lost. */
  more: number
}

const maxReasonLength = 120

/** Gathers one report from a loss until somebody takes it to write it down. */
export function createSocketLossRecorder(visibility: () => VisibilityClock) {
  let report: SocketLossReport | null = null
  return {
    /** `openedAt` is null for a dial that failed. */
    lost(trigger: string, openedAt: number | null, close?: Pick<CloseEvent, 'code' | 'reason' | 'wasClean'>): void {
      if (report) {
        if (openedAt === null) report.dials++
        else report.more++
        return
      }
      const { hidden, hiddenMs, visibleMs } = visibility()
      const fields = {
        trigger,
        ...(close && {
          code: close.code,
          reason: JSON.stringify(close.reason.slice(0, maxReasonLength)),
          wasClean: close.wasClean,
        }),
        ageMs: openedAt === null ? 0 : Date.now() - openedAt,
        hidden,
        hiddenMs,
        ...(!hidden && { visibleMs }),
      }
      const loss = Object.entries(fields).map(([name, value]) => `${name}=${value}`)
      report = { loss: loss.join(' '), dials: 0, more: 0 }
    },
    take(): SocketLossReport | null {
      const taken = report
      report = null
      return taken
    },
  }
}
