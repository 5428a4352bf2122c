import type { NativeHookLaunchStatus } from '../orbiter-host/native-hook-launch.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TerminalKind } from '#common/terminal/records.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import type { OrbiterLaunch, OrbiterLifecycle } from '../orbiter-host/orbiter-lifecycle.ts'
import type { AgentTerminalRecovery, InputDraft, TerminalOwner } from '../pty/stored-record.ts'
import type { QueryResponderOptions } from '../pty/query-responder.ts'
import type { ExtraEnv, TerminalLaunchOptions } from '../pty/terminal-launch.ts'
import type { EmulatorSize } from '../screens/emulator.ts'

/** Finds, starts and ends the Orbiters of terminals. */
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
  /** Whether the program runs already, in an Orbiter that outlived the last back end. */
  attachExisting?: boolean
  /** Whether the terminal ends with this back end, because nothing outlives it here. */
  endsWithOrvane?: boolean
  /** Only for a terminal that belongs to an agent's session. */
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
    /** The port at which this back end serves the workspace tools; null while it doesn't. */
    port(): number | null
    /**
     * Answers the program to start in place of the planned one. Called once the address of the workspace tools is
     * known.
     */
    launchWith?(url: string): Promise<ProgramArguments>
  }
  /** The agent's own data, which are stored with the terminal. */
  ownerRecovery?: AgentTerminalRecovery
  inputRecorder?: TerminalInputRecorder
}

/** Follows what is typed into an agent's terminal. */
export interface TerminalInputRecorder {
  beforeInput(data: string): void
  /** Called when all input has arrived. `orbiterInputBytes` counts all bytes that the Orbiter has ever typed. */
  inputSettled(orbiterInputBytes: number): void
  /** Called when the terminal was found again; `draft` is the last known state of its input line. */
  rejoined?(draft: InputDraft | undefined): void
}

/** The numbers that a piece of output has in its Orbiter; `single` when it is one live piece. */
export interface OutputMarker {
  throughSeq: number
  single: boolean
}

/** Called by a hosted terminal with all that happens to it. */
export interface HostedTerminalCallbacks {
  /** Called with output. `isReplay`: it is only to be shown, because `onSupersededOutput` has reported it already. */
  onData(terminalId: string, data: string, marker?: OutputMarker, isReplay?: boolean): void
  /**
   * Called when the shown output is outdated and begins anew. With a size, the next output draws a whole screen of that
   * size.
   */
  onOutputReset(terminalId: string, startsAlternate: boolean, isResync: boolean, geometry?: EmulatorSize): void
  /** Called with output that is never shown, because a drawn screen takes its place. */
  onSupersededOutput(terminalId: string, text: string): void
  onOutputResynced(terminalId: string): void
  /** Completes when all readers of the output have caught up. */
  whenOutputParsed(terminalId: string): Promise<unknown>
  onResized(terminalId: string, cols: number, rows: number): void
  /** Stores the exit, and completes when the next back end would know of it. `onExit` follows. Never fails. */
  keepExit(terminalId: string, exitCode: number | null, exitSignal: string | null): Promise<void>
  onExit(terminalId: string, exitCode: number | null, exitSignal: string | null): void
  /** Called when the terminal was lost without an exit of its program. */
  onSupervisorLost(terminalId: string, reason: string): void
  /** Called when the Orbiter goes out of reach or comes back. */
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

/** What the parts of a hosted terminal see of it. */
export interface HostedTerminal {
  readonly id: string
  readonly incarnation: string
  cols: number
  rows: number
  lastActiveAt: string
  readonly closing: boolean
  /** Whether the hosted program has ended. */
  readonly agentGone: boolean
  /** Whether a view is there that answers programs' questions to their terminal. */
  readonly viewAttached: boolean
  /** The connection to the Orbiter, while it is live and all earlier output was read. */
  readonly connection: OrbiterConnection | undefined
  readonly callbacks: HostedTerminalCallbacks
  readonly logger: ScopedLogger
  write(text: string): void
  /** Changes the data by which the next back end finds the terminal. */
  saveRecovery(fields: Record<string, unknown>): boolean
}
