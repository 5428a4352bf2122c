import type { NativeHookLaunchStatus } from './native-hook-launch.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterLedgerStore } from '#backend/storage/ledger/orbiter-ledger.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import type { GarbageReport } from '../runtimes/garbage-report.ts'
import type { Liveness } from '../runtimes/lease-owner.ts'

/**
 * Runs agents and shells that outlive the back end, each in an Orbiter of its own. An operation that could let two
 * processes run one conversation, or forget one that may still run, first proves that this can't happen. Otherwise it
 * fails with an `OrbiterHostError`, whose `code` says what could not be proven.
 */
export interface OrbiterLifecycle {
  /** Identifies this data folder. */
  readonly installId: string
  /** Takes over the session's Orbiter or, with a launch, starts its agent in a new one. */
  open(request: OpenOrbiterAgent): Promise<OrbiterAgentBinding>
  /** `open` for a terminal that belongs to no session. */
  openTerminal(request: OpenOrbiterTerminal): Promise<OrbiterBinding>
  /** The record of an Orbiter, by session id, or by terminal id for a terminal of its own. */
  getExisting(id: string): OrbiterSessionRecord | undefined
  /** Ends an Orbiter with all that it hosts, also while nobody is connected to it. Does nothing when there is none. */
  stopExisting(id: string): Promise<void>
  /**
   * Retires an Orbiter that has ended. `retired`: its end is proven and noted. `absent`: there was nothing to retire.
   */
  retireIfDead(id: string, options?: RetireOptions): Promise<RetireOutcome>
  /** Fails unless an agent that was started outside of the sandbox is proven gone. */
  requireHostAgentEnded(record: OrbiterSessionRecord): Promise<void>
  identityLiveness(identity: ProcessIdentity): Promise<Liveness>
  /** Whether the Orbiter lives. Never fails. */
  orbiterLiveness(record: OrbiterSessionRecord): Promise<Liveness>
  /** Whether the Orbiter's processes belong to another PID namespace, so that their pids mean nothing here. */
  isForeignIncarnation(record: OrbiterSessionRecord): boolean
  stopHostScopeNoWait(record: OrbiterSessionRecord): void
  /** Deletes the logs and the socket of an Orbiter that is proven gone, and with `sessionDirectory` its whole folder. */
  removeStoppedArtifacts(id: string, options?: { sessionDirectory?: boolean }): Promise<void>
  collectGarbage(): Promise<GarbageReport>
  /** `survivesBackend` is false where everything that the back end has started ends with it. */
  readonly survivalSupport: { survivesBackend: boolean }
  disposeTerminalPool(): Promise<void>
}

/** An Orbiter, while this back end drives it. */
export interface OrbiterBinding {
  /** The connection; a new one after each redial. */
  readonly connection: OrbiterConnection
  readonly db: OrbiterLedgerStore
  /** Proves in every write to the ledger that this back end is the Orbiter's owner. */
  readonly scope: OrbiterScope
  readonly record: OrbiterSessionRecord
  /** Whether the hosted program's MCP sessions with the workspace tools continue when another back end serves them. */
  readonly mcpHandoverKeepsPairs: boolean
  /** Sets the port at which this back end serves the workspace tools; null holds back the requests to them. */
  setMcpUpstream(port: number | null): Promise<void>
  /** Disconnects from the Orbiter. The hosted program runs on. */
  detach(): Promise<void>
  /** Ends the Orbiter. Completes once it is proven gone, with all that it hosted. */
  stop(): Promise<void>
  /** Connects to the same Orbiter again after the connection broke. */
  redial(): Promise<void>
}

export interface OrbiterAgentBinding extends OrbiterBinding {
  /** As `OrbiterLifecycle.isForeignIncarnation`. */
  readonly foreignIncarnation: boolean
  /** The port at which the agent reaches the workspace tools, whichever back end serves them. */
  readonly mcpPort: number
  readonly mcpToken: string
  /** A program that brings the workspace tools to agents which speak MCP only over pipes. */
  readonly mcpProxy?: { command: string; args: readonly string[] }
}

/** A program to host. With `pty` it runs in a terminal, else it speaks in lines over its pipes. */
export interface OrbiterLaunch {
  command: string
  args: readonly string[]
  /** The whole environment of the program. */
  env: Readonly<Record<string, string>>
  cwd: string
  pty?: { cols: number; rows: number }
  /** Whether the agent of a chat reads the token for the workspace tools from `MCP_TOKEN` in its environment. */
  readsMcpToken?: boolean
  /** Positions in `args` that hold what a person wrote, which may look like anything. */
  freeTextArgs?: readonly number[]
}

export interface OpenOrbiter {
  /** The program to start. Absent: only an existing Orbiter will do. */
  launch?: OrbiterLaunch
  /** Fails when the launch is no longer wanted. Called right before the program starts. */
  assertLaunchCurrent?(launch: OrbiterLaunch): void
  /** Data that are stored with a new Orbiter for the next back end. */
  recovery?: { version: number; state: unknown }
}

export interface OpenOrbiterAgent extends OpenOrbiter {
  sessionId: string
  adapterId: string
  /**
   * For programs that must know at their start where the workspace tools are. `MCP_URL` and `MCP_TOKEN` in their
   * environment then name the Orbiter's own port, and this token.
   */
  mcp?: {
    token: string
    callerId: string
    /** Answers the launch once the address is known, for programs that need it among their arguments or in a file. */
    launchWith?(url: string): Promise<OrbiterLaunch>
  }
  onSpawnDisposition?(disposition: NativeHookLaunchStatus): void
}

export interface OpenOrbiterTerminal extends OpenOrbiter {
  terminalId: string
}

export interface RetireOptions {
  /** Fails when the present incarnation is another one. */
  expectedIncarnationId?: string
  /** Whether the person says that the agent outside of the sandbox is gone. */
  hostAgentConfirmedByUser?: boolean
  /** Whether the person says that the processes are gone. A process that is seen alive still counts. */
  processEndConfirmedByUser?: boolean
}

export type RetireOutcome = 'absent' | 'retired' | 'running'
