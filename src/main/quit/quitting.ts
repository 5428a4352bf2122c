import type { Translator } from '#contract/messages/translator.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { App } from '#platform/services.ts'
import { buildQuitAllConfirmation, type QuitCounts, type QuitTexts } from './quit-texts.ts'

/** Why an instance quits: the person wants it, it is to start anew, or its profile is being deleted. */
export const quitModes = ['self', 'update', 'delete'] as const
export type QuitMode = (typeof quitModes)[number]

export interface QuitRequest {
  mode: QuitMode
  /** Agents end instead of running on. Always so for `delete`. */
  endSessions: boolean
}

/** Whoever has other instances to take along. */
export interface QuitParticipant {
  otherProfileNames(): readonly string[] | Promise<readonly string[]>
  /** Runs once the person has agreed, while windows and back end are still there. */
  beforeExit(request: QuitRequest): Promise<unknown>
}

/** The one road to the end of this instance. Signals go past it, by `app.exit`, and never ask. */
export interface Quitting {
  /** Asks when something would be disturbed, then ends the process. Answers only when the person declined. */
  quit(request?: Partial<QuitRequest>): Promise<false>
  /** The question alone. True without one when nothing is at stake; false while that of another quit stands. */
  confirm(request?: Partial<QuitRequest>): Promise<boolean>
  /** The end alone. */
  exit(request?: Partial<QuitRequest>): Promise<never>
  /** True from the question on whether to quit. */
  isQuitting: () => boolean
  /** True from the person's yes on. */
  isTearingDown: () => boolean
  /** Whether agents are to end with the instance, however that ends. */
  endsSessions(): boolean
  /** Whether the person can choose to end the agents. Where those end with Orvane anyway, there is nothing to offer. */
  offersEndSessions: () => boolean
  join(participant: QuitParticipant): () => void
  /** While `isNeeded` says so, the instance stays after its last window. */
  keepAlive(isNeeded: () => boolean): () => void
  /** Work that must not be broken off halfway: the instance stays for it, and a quit waits for its end. */
  finishFirst: <Result>(work: Promise<Result>) => Promise<Result>
  /** Whether the instance ends with its windows: nothing else keeps it, but for the given reason of `keepAlive`. */
  endsWithWindows: (besides?: () => boolean) => boolean
  /** What a quit would disturb. */
  countWork: () => Promise<QuitCounts>
  /** Quits when no window is open and nothing keeps the instance alive. */
  keepAliveChanged: () => void
}

export interface QuittingOptions {
  app: Pick<App, 'exit' | 'onExit' | 'onBeforeQuit'>
  count: (request: QuitRequest) => Promise<QuitCounts>
  ask: (texts: QuitTexts) => Promise<boolean>
  agentsOutliveUs: () => boolean
  /** Otherwise the person wants agents to end with Orvane, though not while it starts anew. */
  keepsAgents: () => boolean
  hasWindows: () => boolean
  /** Opens a window for a person who wants to go on after the last one has closed. */
  reopenWindow: () => void
  translate: () => Translator
  logger: ScopedLogger
}

export function createQuitting(options: QuittingOptions): Quitting {
  const { app, count, ask, agentsOutliveUs, keepsAgents, hasWindows, translate, logger } = options
  const participants = new Set<QuitParticipant>()
  const keepers = new Set<() => boolean>()
  const unfinished = new Set<Promise<unknown>>()
  let isAsking = false
  let isTearingDown = false
  let endsSessions: boolean | undefined
  let exiting: Promise<never> | undefined

  const complete = ({ mode = 'self', endSessions = false }: Partial<QuitRequest> = {}): QuitRequest => ({
    mode,
    endSessions: endSessions || mode === 'delete' || (mode === 'self' && !keepsAgents()),
  })

  const askIfNeeded = async (request: QuitRequest) => {
    const [counts, ...names] = await Promise.all([
      count(request),
      ...[...participants].map(async (participant) => participant.otherProfileNames()),
    ])
    const others = names.flat()
    if (others.length + counts.sessions + counts.terminals + (counts.unsavedWindows ?? 0) === 0) return true
    const endsSessions = request.endSessions || !agentsOutliveUs()
    const isOneOfSeveral = endsSessions && others.length > 0
    const told = isOneOfSeveral
      ? { ...counts, sessions: 0, endingSessions: counts.sessions }
      : { ...counts, endsSessions: endsSessions || counts.endsSessions === true }
    return ask(buildQuitAllConfirmation(told, others, 'Orvane', translate(), request.mode === 'update'))
  }

  const end = async (request: QuitRequest) => {
    isTearingDown = true
    endsSessions = request.endSessions
    logger.info('quitting', { ...request })
    for (const participant of participants) {
      await participant
        .beforeExit(request)
        .catch((err: unknown) => logger.warn('a step before quitting failed', { err }))
    }
    await Promise.allSettled(unfinished)
    return app.exit()
  }

  const quitting: Quitting = {
    async confirm(request) {
      if (isTearingDown) return true
      if (isAsking) return false
      isAsking = true
      try {
        return await askIfNeeded(complete(request))
      } catch (err) {
        logger.error('the question before quitting could not be asked', { err })
        return false
      } finally {
        isAsking = false
      }
    },
    exit: (request) => (exiting ??= end(complete(request))),
    quit: async (request) => (await quitting.confirm(request)) && quitting.exit(request),
    isQuitting: () => isAsking || isTearingDown,
    isTearingDown: () => isTearingDown,
    // After a signal nobody has asked for anything, and the setting counts.
    endsSessions: () => endsSessions ?? !keepsAgents(),
    offersEndSessions: () => agentsOutliveUs() && keepsAgents(),
    join(participant) {
      participants.add(participant)
      return () => void participants.delete(participant)
    },
    keepAlive(isNeeded) {
      keepers.add(isNeeded)
      return () => void keepers.delete(isNeeded)
    },
    async finishFirst(work) {
      unfinished.add(work)
      try {
        return await work
      } finally {
        unfinished.delete(work)
        quitting.keepAliveChanged()
      }
    },
    endsWithWindows: (besides) =>
      unfinished.size === 0 && !keepers.values().some((isNeeded) => isNeeded !== besides && isNeeded()),
    async countWork() {
      const request = complete()
      return { ...(await count(request)), endsSessions: request.endSessions || !agentsOutliveUs() }
    },
    keepAliveChanged() {
      const isWanted = () => hasWindows() || !quitting.endsWithWindows()
      if (isWanted()) return
      // The window that held the question of another quit has closed, which answers it in this turn.
      setImmediate(async () => {
        if (isWanted() || quitting.isQuitting()) return
        const isConfirmed = await quitting.confirm()
        // A window may have opened meanwhile.
        if (isWanted()) return
        if (isConfirmed) await quitting.exit()
        else options.reopenWindow()
      })
    },
  }

  app.onExit(async () => void (isTearingDown = true))
  app.onBeforeQuit((event) => {
    event.preventDefault()
    void quitting.quit()
  })
  return quitting
}
