/*
 * Keeps hook events that arrive while a launch is still open, and hands them back when the
 * function returned by `open` is called. An event is held for a launch only if exactly one open
 * launch of its adapter, within the time window, matches it.
 */
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { HookEventOptions } from '../hooks/terminal-hooks.ts'
import type { TerminalSession } from '../terminal-session.ts'

export interface HeldEvent {
  event: TerminalHookSignal
  options: HookEventOptions
}

/** A program can report before its launch has returned. Its events wait here until its session is registered. */
export interface OpeningLaunches {
  /** Begins to keep the events of a launch. The result ends that, and answers the events that were kept. */
  open(session: TerminalSession): () => HeldEvent[]
  /**
   * True means that a launch claims the event, even when it is seeded or the launch is full and it
   * is dropped.
   */
  holdEarlyEvent(event: TerminalHookSignal, adapterId: string, options: HookEventOptions): boolean
}

const maxHeldEvents = 64

export function createOpeningLaunches({ windowMs }: { windowMs: number }): OpeningLaunches {
  const launches = new Set<{ session: TerminalSession; openedAt: number; held: HeldEvent[] }>()

  function matches({ id, adapter, run, platformSessionId }: TerminalSession, event: TerminalHookSignal): boolean {
    // Here only an equal, defined native run id counts; origin and conversation id aren't
    // consulted.
    if (run.nativeHookRunId || adapter.conversationStore) {
      return (
        event.nativeRunId !== undefined && event.nativeRunId === run.nativeHookRunId && event.type !== 'session_end'
      )
    }
    if (event.origin) return event.origin.originId === id && event.origin.clientRunId === run.originRunId
    return event.sessionId === platformSessionId
  }

  return {
    open(session) {
      const launch = { session, openedAt: Date.now(), held: [] }
      launches.add(launch)
      // A second call gives an empty list, so held events are handed over once.
      return () => (launches.delete(launch) ? launch.held : [])
    },
    holdEarlyEvent(event, adapterId, options) {
      const [launch, ...others] = [...launches].filter(
        ({ session, openedAt }) =>
          session.adapterId === adapterId && Date.now() - openedAt <= windowMs && matches(session, event),
      )
      // With two matches the event can't be attributed, so neither launch gets it.
      if (!launch || others.length > 0) return false
      if (!options.seeded && launch.held.length < maxHeldEvents) {
        launch.held.push({ event, options: { ...options, holdable: false } })
      }
      return true
    },
  }
}
