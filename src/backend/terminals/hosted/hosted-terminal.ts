import type { NativeHookLaunchStatus } from '../orbiter-host/native-hook-launch.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TerminalKind } from '#common/terminal/records.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import type { OrbiterLaunch, OrbiterLifecycle } from '../orbiter-host/orbiter-lifecycle.ts'
import type { AgentTerminalRecovery, InputDraft, TerminalOwner } from '../pty/stored-record.ts'
import type { QueryResponderOptions } from '../pty/query-responder.ts'
import type { ExtraEnv, TerminalLaunchOptions } from '../pty/terminal-launch.ts'
import type { EmulatorSize } from '../screens/emulator.ts'

/** What finds, starts and ends the Orbiters of terminals. */
export type OrbiterFactory = Pick<OrbiterLifecycle, 'getExisting' | 'open'> &
  Partial<Pick<OrbiterLifecycle, 'openTerminal' | 'stopExisting'>>

export interface HostedTerminalOptions {
  id: string
  /** Names this run of the terminal's process. */
  incarnation: string
  owner: TerminalOwner
  worktreePath: string
  worktreeId: string
  repoId: string
  taskId: string | null
  label: string
  shell: string
  shellArgs?: readonly string[]
  /** Positions in `shellArgs` that hold what a person wrote. */
  freeTextArgs?: readonly number[]
  extraEnv?: ExtraEnv
  kind?: TerminalKind
  commandId?: string
  commandLine?: string
  openedBySessionId?: string
  cols: number
  rows: number
  createdAt?: string
  lastActiveAt?: string
  /** The program runs already, in an Orbiter that outlived the last back end. */
  attachExisting?: boolean
  /** The terminal ends with this back end, since nothing outlives it here. */
  endsWithOrvane?: boolean
  /** Only of a terminal whose owner is an agent. */
  agent?: HostedAgentOptions
}

export type ProgramArguments = Pick<HostedTerminalOptions, 'shellArgs' | 'freeTextArgs' | 'extraEnv'>

export interface HostedAgentOptions {
  adapterId: string
  onSpawnDisposition?: (disposition: NativeHookLaunchStatus) => void
  /** Fails when the launch is no longer the current one. */
  assertLaunchCurrent?: (launch: OrbiterLaunch) => void
  mcp?: {
    token: string
    callerId: string
    /** Where this back end serves the workspace tools; null while it doesn't. */
    port(): number | null
    /** What is started in place of the planned program, once the address at which it finds the tools is known. */
    launchWith?(url: string): Promise<ProgramArguments>
  }
  /** Stored with the terminal. */
  ownerRecovery?: AgentTerminalRecovery
  inputRecorder?: TerminalInputRecorder
}

/** Follows what is typed into an agent's terminal. */
export interface TerminalInputRecorder {
  beforeInput(data: string): void
  /** All of it has arrived; the count is that of all bytes which the Orbiter ever typed. */
  inputSettled(orbiterInputBytes: number): void
  /** The terminal was found again, with an input line that was last known to be like this. */
  rejoined?(draft: InputDraft | undefined): void
}

/** Where a piece of output stands in its Orbiter's numbering; `single` when it is one live piece. */
export interface OutputMarker {
  throughSeq: number
  single: boolean
}

/** Told by a hosted terminal of all that happens to it. */
export interface HostedTerminalCallbacks {
  /** `isReplay`: only to be shown; `onSupersededOutput` has told of it already. */
  onData(terminalId: string, data: string, marker?: OutputMarker, isReplay?: boolean): void
  /** What was shown counts no more; the output begins anew. With a size, the next output draws a whole screen of it. */
  onOutputReset(terminalId: string, startsAlternate: boolean, isResync: boolean, geometry?: EmulatorSize): void
  /** Output that nobody gets to see, since a drawn screen takes its place. */
  onSupersededOutput(terminalId: string, text: string): void
  onOutputResynced(terminalId: string): void
  /** Completes when whoever follows the output has caught up. */
  whenOutputParsed(terminalId: string): Promise<unknown>
  onResized(terminalId: string, cols: number, rows: number): void
  /** Completes when the next back end would know of the exit. `onExit` follows. Never fails. */
  keepExit(terminalId: string, exitCode: number | null, exitSignal: string | null): Promise<void>
  onExit(terminalId: string, exitCode: number | null, exitSignal: string | null): void
  /** The terminal was lost without an exit of its program. */
  onSupervisorLost(terminalId: string, reason: string): void
  /** The Orbiter went out of reach or came back. */
  onConnectionChanged(terminalId: string): void
}

export interface HostedTerminalContext {
  orbiters: OrbiterFactory
  callbacks: HostedTerminalCallbacks
  logger: ScopedLogger
  launch?: TerminalLaunchOptions
  colours?: QueryResponderOptions['colours']
  /** The pause before the first new attempt to reach an Orbiter; it grows from there. */
  reconnectDelayMs?: number
}

/** The part of a hosted terminal that its own parts share. */
export interface HostedTerminal {
  readonly id: string
  readonly incarnation: string
  cols: number
  rows: number
  lastActiveAt: string
  readonly closing: boolean
  /** The hosted program has ended. */
  readonly agentGone: boolean
  /** A view answers what programs ask their terminal. */
  readonly viewAttached: boolean
  /** The Orbiter, while it is live and all earlier output was taken in. */
  readonly connection: OrbiterConnection | undefined
  readonly callbacks: HostedTerminalCallbacks
  readonly logger: ScopedLogger
  write(text: string): void
  /** Changes what the next back end finds the terminal by. */
  saveRecovery(fields: Record<string, unknown>): boolean
}
