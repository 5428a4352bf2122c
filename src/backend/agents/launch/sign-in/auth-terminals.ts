/*
 * Runs sign-in programs in terminals and reports how they end. A program that the user sees has
 * its output collected for the callback step and searched for a success pattern, and the request's
 * handlers learn of its success, exit and disposal. A hidden program gets a private pty under a
 * random id. Both hosts keep a map by terminal id and drop the entry once the program is over, so
 * a late call meets an unknown id.
 */
import { randomUUID } from 'node:crypto'
import { stripVTControlCharacters } from 'node:util'
import type { CallbackDelivery } from '#common/agents/sign-in.ts'
import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TerminalExit } from '#backend/terminals/service/live-terminal.ts'
import type { PrivatePtyHandle, ProgramTerminalOptions } from '#backend/terminals/service/local-terminals.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import { completeCallback } from './auth-callback.ts'

export type SignInTerminals = Pick<
  TerminalService,
  'startStandaloneTerminal' | 'closeTerminalAndWait' | 'spawnPrivatePty'
>

type TerminalRequest = Omit<ProgramTerminalOptions, 'logScope'> & { adapterId: AgentAdapterId }

export interface AuthTerminalRequest extends TerminalRequest {
  filterOutput?: (chunk: string) => string
  successPattern?: { source: string; flags?: string }
  /**
   * Called at most once, at the first match, while the program may still be running.
   */
  onAuthSuccess: () => void
  /** Called when the program has ended without having shown the pattern. */
  onAuthExit: () => void
  /**
   * Called at an exit whether or not the pattern was seen, and before `onAuthExit`.
   */
  onProducerExit: () => void
  onAuthDispose: () => void
}

/** Terminals in which the user answers the questions of a sign-in program. */
export interface AuthTerminalHost extends Pick<TerminalService, 'closeTerminalAndWait'> {
  startAuthTerminal: (request: AuthTerminalRequest) => Promise<{ terminalId: string }>
  completeAuthCallback: (terminalId: string, pastedUrl: string) => Promise<CallbackDelivery>
}

const watchedCharacters = 4096
/** How much of a program's output is kept: one that draws a spinner for an hour must not fill the memory. */
const collectedCharacters = 1024 * 1024

export function createAuthTerminalHost(terminals: SignInTerminals, logger: ScopedLogger): AuthTerminalHost {
  const outputs = new Map<string, () => string>()
  return {
    async startAuthTerminal(request) {
      const { adapterId, successPattern, onAuthSuccess, onAuthExit, onProducerExit, onAuthDispose, ...program } =
        request
      // With `y` a match would have to begin at the very start of the tail, and `g` makes `test`
      // carry a position from call to call. Flags 'gi' become 'i'.
      const pattern = successPattern && new RegExp(successPattern.source, successPattern.flags?.replace(/[gy]/g, ''))
      const watch = { terminalId: '', output: '', tail: '', hasSucceeded: false, isOver: false }
      // An end can come before the terminal's id is known. The delete then finds nothing, and
      // `isOver` keeps the entry from being added afterwards.
      const leave = () => {
        watch.isOver = true
        outputs.delete(watch.terminalId)
      }
      const { terminalId } = await terminals.startStandaloneTerminal(
        { ...program, logScope: `auth:${adapterId}` },
        {
          onOutput(chunk) {
            if (watch.isOver) return
            // The limit is checked before adding, so the last chunk goes in whole: at 1,048,575
            // characters another 5,000 are still added, then no more. Collecting goes on after
            // success.
            if (watch.output.length < collectedCharacters) watch.output += chunk
            if (watch.hasSucceeded || !pattern) return
            // Raw text is joined before control characters are stripped, so a marker or an escape
            // sequence split between two chunks is seen whole.
            watch.tail = (watch.tail + chunk).slice(-watchedCharacters)
            watch.hasSucceeded = pattern.test(stripVTControlCharacters(watch.tail))
            if (watch.hasSucceeded) onAuthSuccess()
          },
          onEnd(reason) {
            leave()
            if (reason !== 'exited') return
            onProducerExit()
            if (!watch.hasSucceeded) onAuthExit()
          },
          onDispose() {
            leave()
            onAuthDispose()
          },
        },
      )
      watch.terminalId = terminalId
      if (!watch.isOver) outputs.set(terminalId, () => watch.output)
      return { terminalId }
    },
    closeTerminalAndWait: (terminalId, options) => terminals.closeTerminalAndWait(terminalId, options),
    // A terminal that is unknown or over counts as one with empty output.
    completeAuthCallback: (terminalId, pastedUrl) =>
      completeCallback(pastedUrl, outputs.get(terminalId)?.() ?? '', logger.child('auth-callback')),
  }
}

/** Terminals that nobody sees, for programs that sign in only in a terminal. Unknown ids are ignored. */
export interface HiddenAuthTerminalHost {
  startHiddenAuthTerminal(
    request: TerminalRequest,
    handlers: { onData: (chunk: string) => void },
  ): { terminalId: string }
  sendInput(terminalId: string, data: string): void
  closeTerminal(terminalId: string): void
  waitForTerminalExit(terminalId: string): Promise<TerminalExit>
}

export function createHiddenAuthTerminalHost(terminals: SignInTerminals): HiddenAuthTerminalHost {
  const handles = new Map<string, PrivatePtyHandle>()
  return {
    startHiddenAuthTerminal({ adapterId, ...program }, { onData }) {
      const terminalId = randomUUID()
      const handle = terminals.spawnPrivatePty({ ...program, logScope: `auth:${adapterId}` }, onData)
      handles.set(terminalId, handle)
      void handle.exited.then(() => handles.delete(terminalId))
      return { terminalId }
    },
    sendInput: (terminalId, data) => handles.get(terminalId)?.write(data),
    closeTerminal: (terminalId) => handles.get(terminalId)?.close(),
    // Ask while the program runs: once its exit has removed the handle, the answer has neither
    // code nor signal.
    waitForTerminalExit: async (terminalId) => handles.get(terminalId)?.exited ?? { exitCode: null, signal: null },
  }
}
