import type { NativeHookLaunchStatus } from './native-hook-launch.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterLedgerStore } from '#backend/storage/ledger/orbiter-ledger.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import type { GarbageReport } from '../runtimes/garbage-report.ts'
import type { Liveness } from '../runtimes/lease-owner.ts'

/**
 * Agents and shells that outlive the back end: each runs in an Orbiter of its own. An operation that could let two
 * processes run one conversation, or forget one that may still run, first proves that it can't; otherwise it fails with
 * an `OrbiterHostError`, whose `code` says what could not be proven.
 */
export interface OrbiterLifecycle {
  /** Names this data folder. */
  readonly installId: string
  /** Takes the session's Orbiter over or, with a launch, starts its agent in a new one. */
  open(request: OpenOrbiterAgent): Promise<OrbiterAgentBinding>
  /** The same for a terminal that belongs to no session. */
  openTerminal(request: OpenOrbiterTerminal): Promise<OrbiterBinding>
  /** By session id, or by terminal id for a terminal of its own. */
  getExisting(id: string): OrbiterSessionRecord | undefined
  /** Ends the Orbiter with all that it hosts, also while nobody is connected to it. Nothing to do without one. */
  stopExisting(id: string): Promise<void>
  /** `retired`: its end is proven and noted. `absent`: there was nothing to retire. */
  retireIfDead(id: string, options?: RetireOptions): Promise<RetireOutcome>
  /** Fails unless an agent that was started outside of the sandbox is proven gone. */
  requireHostAgentEnded(record: OrbiterSessionRecord): Promise<void>
  identityLiveness(identity: ProcessIdentity): Promise<Liveness>
  /** Never fails. */
  orbiterLiveness(record: OrbiterSessionRecord): Promise<Liveness>
  /** Its processes live in another PID namespace, so their pids say nothing here. */
  isForeignIncarnation(record: OrbiterSessionRecord): boolean
  stopHostScopeNoWait(record: OrbiterSessionRecord): void
  /** Deletes the logs and the socket of an Orbiter that is proven gone, and with `sessionDirectory` its whole folder. */
  removeStoppedArtifacts(id: string, options?: { sessionDirectory?: boolean }): Promise<void>
  collectGarbage(): Promise<GarbageReport>
  /** False where everything that the back end started ends with it. */
  readonly survivalSupport: { survivesBackend: boolean }
  disposeTerminalPool(): Promise<void>
}

/** An Orbiter, while this back end drives it. */
export interface OrbiterBinding {
  /** Another one after each redial. */
  readonly connection: OrbiterConnection
  readonly db: OrbiterLedgerStore
  /** Goes with every write to the ledger, which takes it from the owner alone. */
  readonly scope: OrbiterScope
  readonly record: OrbiterSessionRecord
  /** The sessions between a hosted program and the workspace tools outlive the back end that they were made with. */
  readonly mcpHandoverKeepsPairs: boolean
  /** The port at which this back end serves the workspace tools; null holds back what is sent to them. */
  setMcpUpstream(port: number | null): Promise<void>
  /** Lets go; the hosted program runs on. */
  detach(): Promise<void>
  /** Completes once the Orbiter is proven gone, with all that it hosted. */
  stop(): Promise<void>
  /** Connects anew to the same Orbiter after its connection broke. */
  redial(): Promise<void>
}

export interface OrbiterAgentBinding extends OrbiterBinding {
  /** See `isForeignIncarnation`. */
  readonly foreignIncarnation: boolean
  /** Where the agent reaches the workspace tools, whichever back end serves them. */
  readonly mcpPort: number
  readonly mcpToken: string
  /** Brings MCP to agents that speak it only over pipes. */
  readonly mcpProxy?: { command: string; args: readonly string[] }
}

/** A program to host. With `pty` it runs in a terminal, else it speaks in lines over its pipes. */
export interface OrbiterLaunch {
  command: string
  args: readonly string[]
  /** The whole environment. */
  env: Readonly<Record<string, string>>
  cwd: string
  pty?: { cols: number; rows: number }
  /** The agent of a chat finds the token of the workspace tools as `MCP_TOKEN` in its environment. */
  readsMcpToken?: boolean
  /** Positions in `args` that hold what a person wrote, which may look like anything. */
  freeTextArgs?: readonly number[]
}

export interface OpenOrbiter {
  /** Absent: only an Orbiter that is there already will do. */
  launch?: OrbiterLaunch
  /** Fails when the launch is no longer wanted; asked right before the program starts. */
  assertLaunchCurrent?(launch: OrbiterLaunch): void
  /** What is stored with a new Orbiter for the next back end. */
  recovery?: { version: number; state: unknown }
}

export interface OpenOrbiterAgent extends OpenOrbiter {
  sessionId: string
  adapterId: string
  /**
   * For programs that are told at their start where the workspace tools are: `MCP_URL` and `MCP_TOKEN` in their
   * environment then name the Orbiter's own port, and this token.
   */
  mcp?: {
    token: string
    callerId: string
    /** The launch once that address is known, for programs that need it among their arguments or in a file. */
    launchWith?(url: string): Promise<OrbiterLaunch>
  }
  onSpawnDisposition?(disposition: NativeHookLaunchStatus): void
}

export interface OpenOrbiterTerminal extends OpenOrbiter {
  terminalId: string
}

export interface RetireOptions {
  /** Fails when another incarnation is there. */
  expectedIncarnationId?: string
  /** The user says that the agent outside of the sandbox is gone. */
  hostAgentConfirmedByUser?: boolean
  /** The user says that the processes are gone. It never outweighs a process that is seen alive. */
  processEndConfirmedByUser?: boolean
}

export type RetireOutcome = 'absent' | 'retired' | 'running'
