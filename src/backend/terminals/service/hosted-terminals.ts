/*
 * Builds sessions whose program runs in an Orbiter and wires what they report into the shared
 * `live` state. Output, resets, sizes and connection changes go to `live` under the terminal's id,
 * while an exit goes to the injected `keepExit` and `onExit` with the session object itself.
 * `create` neither enters the session in the list nor starts it; both are left to the caller.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { HostedTerminalCallbacks, HostedTerminalOptions } from '../hosted/hosted-terminal.ts'
import { OrbiterPtySession } from '../hosted/orbiter-pty-session.ts'
import type { OrbiterLifecycle } from '../orbiter-host/orbiter-lifecycle.ts'
import type { QueryResponderOptions } from '../pty/query-responder.ts'
import { environmentForContext } from './environment.ts'
import type { TerminalExit } from './live-terminal.ts'
import type { LiveTerminals } from './live-terminals.ts'

/** Creates terminals that run in Orbiters, and forwards their events. */
export interface HostedTerminals {
  create(options: Omit<HostedTerminalOptions, 'endsWithOrvane'>): OrbiterPtySession
}

export function createHostedTerminals({
  live,
  orbiters,
  logger,
  colours,
  keepExit,
  onExit,
}: {
  live: LiveTerminals
  orbiters: OrbiterLifecycle
  logger: ScopedLogger
  colours: QueryResponderOptions['colours']
  /** Stores the exit of a terminal. Never fails. */
  keepExit: (terminal: OrbiterPtySession, exit: TerminalExit) => Promise<void>
  onExit: (terminal: OrbiterPtySession) => void
}): HostedTerminals {
  const callbacks: Omit<HostedTerminalCallbacks, 'keepExit' | 'onExit'> = {
    onData: (terminalId, data, marker, isReplay) => live.takeOutput(terminalId, data, marker, isReplay),
    onOutputReset: (terminalId, _startsAlternate, isResync, geometry) =>
      live.resetOutput(terminalId, isResync ? 'resync' : 'reset', geometry),
    // This text is scanned for program status, but not recorded or sent to views as `takeOutput`
    // would do.
    onSupersededOutput: (terminalId, text) => live.programs.scan(terminalId, text),
    onOutputResynced: (terminalId) => live.resets.tell(terminalId, 'resynced'),
    async whenOutputParsed(terminalId) {
      // Zero lines are asked for because the text is dropped and just the wait counts.
      // `setImmediate` then lets the event loop move on before the caller continues.
      await live.protocol.readText(terminalId, { lines: 0 })
      await new Promise(setImmediate)
    },
    onResized(terminalId) {
      const terminal = live.find(terminalId)
      // `isNudging` isn't part of `LiveTerminal`, hence the class check.
      if (terminal instanceof OrbiterPtySession) live.noteSize(terminal, terminal.isNudging)
    },
    onSupervisorLost: (terminalId, reason) => logger.warn('terminal lost its orbiter', { terminalId, reason }),
    onConnectionChanged(terminalId) {
      const terminal = live.find(terminalId)
      if (terminal) live.announceState(terminal)
    },
  }
  return {
    create(options) {
      // The callbacks below refer to `terminal` before it is assigned, so they must not run until
      // the constructor has returned.
      const terminal: OrbiterPtySession = new OrbiterPtySession(
        { ...options, endsWithOrvane: !orbiters.survivalSupport.survivesBackend },
        {
          orbiters,
          callbacks: {
            ...callbacks,
            keepExit: (_id, exitCode, signal) => keepExit(terminal, { exitCode, signal }),
            onExit: () => onExit(terminal),
          },
          logger,
          colours,
          launch: { environment: environmentForContext(options.agent ? 'agent-cli' : 'shell') },
        },
      )
      return terminal
    },
  }
}
