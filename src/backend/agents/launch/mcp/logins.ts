/*
 * Runs the sign-in command of an agent program in a pseudo-terminal and turns its output into
 * phases, each sent out as an event. A login begins as `starting`; `hear` moves it to `waiting`
 * once an address appears, or to `consent` if the program asks a question first, and approval puts
 * it back to `starting`. Exit, timeout, cancelling and a failed launch all go through `end`. The
 * map holds running logins only, so `inPhase` refuses an id that is over.
 */
import { randomUUID } from 'node:crypto'
import { stripVTControlCharacters } from 'node:util'
import type { McpLogin, McpServerAddress } from '#common/agents/mcp-servers.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import type { McpAuthSupport } from '#backend/agents/adapters/mcp/mcp-support.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Pty } from '#backend/terminals/pty/open-pty.ts'
import { completeCallback } from '../sign-in/auth-callback.ts'
import { describeFailure, findErrorLine } from './failures.ts'
import type { AgentCommand } from './targets.ts'

/** Sign-ins to MCP servers. The agent program carries each out and keeps the token; Orvane only relays. */
export interface McpLogins {
  /**
   * Begins a sign-in, in place of an earlier one to the same server. Answers with the address, unless the program is
   * slow to tell it.
   */
  start(request: LoginRequest): Promise<McpLogin>
  /** Takes the address at which a browser on another computer has ended, which cannot reach the program itself. */
  submitCallback: (loginId: string, callbackUrl: string) => Promise<void>
  approveConsent: (loginId: string) => void
  cancel: (loginId: string) => void
  cancelAll(): void
}

export interface LoginRequest {
  server: Required<McpServerAddress>
  auth: McpAuthSupport
  program: AgentCommand
  onSignedIn(): void
}

interface RunningLogin extends LoginRequest {
  state: McpLogin
  output: string
  timer: NodeJS.Timeout
  pty?: Pty
  /**
   * Resolved by the first phase other than `starting`, or when the patience runs out; `start`
   * answers at that point.
   */
  began: PromiseWithResolvers<void>
}

const loginTimeoutMs = 10 * 60_000
const patienceMs = 10_000
const keptOutputChars = 64 * 1024
/** The size of the sign-in's terminal, so wide that no program breaks the address into lines. */
const screen = { cols: 4000, rows: 50 }

const loginOver = () =>
  new CodedError('mcp_login_over', 'This sign-in is not waiting for that. Start it again.', { kind: 'conflict' })

export function createMcpLogins({ events, logger }: { events: BackendEventEmitter; logger: ScopedLogger }): McpLogins {
  const logins = new Map<string, RunningLogin>()

  // Builds the state anew, so the `url` or `message` of the phase before doesn't linger.
  function move(login: RunningLogin, change: Pick<McpLogin, 'phase' | 'url' | 'message'>): void {
    login.state = { ...login.server, loginId: login.state.loginId, ...change }
    events.emit('mcp-login-changed', login.state)
    if (change.phase !== 'starting') login.began.resolve()
  }

  function end(login: RunningLogin, phase: 'succeeded' | 'failed' | 'cancelled', message?: string): void {
    // The first end wins. The kill below makes the program exit, and that exit must not turn a
    // cancelled login into a failed one.
    if (!logins.delete(login.state.loginId)) return
    clearTimeout(login.timer)
    login.pty?.kill('SIGKILL')
    // Runs before the event goes out, so whoever reads the status on hearing it finds the sign-in
    // already noted.
    if (phase === 'succeeded') login.onSignedIn()
    move(login, { phase, ...(message && { message }) })
  }

  function hear(login: RunningLogin, chunk: string): void {
    // A chunk can end in the middle of an address, so the search runs over the collected tail of
    // at most 65,536 characters. A failed exit takes its error line from there too.
    login.output = (login.output + chunk).slice(-keptOutputChars)
    if (login.state.phase !== 'starting') return
    const text = stripVTControlCharacters(login.output)
    const question = login.auth.consent?.question.exec(text)?.[0]
    // An address is whole only when something follows it.
    const url = text.match(/https?:\/\/\S+(?=\s)/g)?.find((found) => URL.parse(found)?.searchParams.has('client_id'))
    // An address goes before a question that is still in the output. Only one with a `client_id`
    // parameter counts, which passes over links to help pages.
    if (url) move(login, { phase: 'waiting', url })
    else if (question) move(login, { phase: 'consent', message: question })
  }

  function inPhase(loginId: string, phase: McpLogin['phase']): RunningLogin {
    const login = logins.get(loginId)
    if (login?.state.phase === phase) return login
    throw loginOver()
  }

  return {
    async start(request) {
      // Loaded before the loop: from there until the login is in the map nothing is awaited, so
      // two starts for one server can't miss each other.
      const { openPty } = await import('#backend/terminals/pty/open-pty.ts')
      // Folder and scope aren't compared, so a login for the same name in another folder is
      // cancelled as well.
      for (const other of logins.values()) {
        const same = (['adapterId', 'accountId', 'name'] as const).every(
          (key) => other.server[key] === request.server[key],
        )
        if (same) end(other, 'cancelled')
      }
      const login: RunningLogin = {
        ...request,
        state: { ...request.server, loginId: randomUUID(), phase: 'starting' },
        output: '',
        began: Promise.withResolvers(),
        timer: setTimeout(() => end(login, 'failed', 'The sign-in took too long.'), loginTimeoutMs).unref(),
      }
      // Must come before the program is opened, because `end` does nothing for a login that isn't
      // in the map.
      logins.set(login.state.loginId, login)
      move(login, { phase: 'starting' })
      try {
        login.pty = openPty(
          { ...request.program, ...screen },
          {
            onData: (chunk) => hear(login, chunk),
            onExit: (code) =>
              code === 0
                ? end(login, 'succeeded')
                : end(login, 'failed', findErrorLine(login.output) ?? 'Signing in failed'),
          },
        )
      } catch (err) {
        end(login, 'failed', describeFailure(err))
      }
      // After 10 seconds `start` answers even if the phase is still `starting`; the address then
      // follows as an event. Resolving a second time has no effect.
      setTimeout(login.began.resolve, patienceMs).unref()
      await login.began.promise
      return login.state
    },

    async submitCallback(loginId, callbackUrl) {
      const { state, auth, pty } = inPhase(loginId, 'waiting')
      const pasted = URL.parse(callbackUrl.trim())
      // The program checks it; parsed, it is one line without control characters.
      if (auth.readsCallback && pasted) return pty!.write(`${pasted.href}\r`)
      // Text that is no URL gets here too, even for a program that reads callbacks. Success isn't
      // reported from here: it shows when the program exits with 0.
      const { outcome } = await completeCallback(callbackUrl, state.url!, logger)
      if (outcome === 'rejected') {
        throw invalidRequest('This is not the address that the sign-in ended on. Copy it from the browser again.')
      }
      if (outcome === 'unreachable') throw loginOver()
    },

    approveConsent(loginId) {
      const login = inPhase(loginId, 'consent')
      // Otherwise `hear` would find the answered question again and go straight back to `consent`.
      login.output = ''
      // Output is searched only while `starting`, so the phase has to change before the answer can
      // draw a reply.
      move(login, { phase: 'starting' })
      login.pty!.write(login.auth.consent!.answer)
    },
    cancel(loginId) {
      const login = logins.get(loginId)
      if (login) end(login, 'cancelled')
    },
    cancelAll() {
      for (const login of logins.values()) end(login, 'cancelled')
    },
  }
}
