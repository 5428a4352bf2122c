/**
 * What a back end and an Orbiter say to each other over a local socket: one JSON object a line, its kind in `t`.
 * An Orbiter outlives the back ends that drive it, also newer ones, so a frame's meaning never changes; what is added
 * later gets a capability word, and whoever doesn't find the word keeps to the older frames.
 *
 * An agent's Orbiter:   hello, welcome · [spawn, spawn_result] · attach, frame / stderr / exit …, live · both ways
 * A terminal's Orbiter: hello, welcome · [spawn, spawn_result] · pty_attach, pty_snapshot, pty_output …, live · both ways
 */
import type { ScreenLines, ScreenMark, ScreenModel, ScreenText } from './screens.ts'

export const orbiterProtocol = 1

export const wireLimits = {
  /** One frame that a back end writes, with its line feed. */
  maxFrameBytes: 8_388_608,
  /** One frame that an Orbiter writes: each character of the largest record may take six in a JSON text. */
  maxReportBytes: 50_003_968,
  /** One JSON-RPC line inside a frame. */
  maxRecordBytes: 8_323_072,
  /** The decoded output in one `pty_snapshot`. */
  maxSnapshotBytes: 1_048_576,
  /** The text that a `pty_wait` looks for. */
  maxWaitTextBytes: 4096,
  /** The numbered lines in one answer: their count, their characters and their bytes each. */
  maxScreenLines: 1_048_576,
} as const

/** Words of `welcome.capabilities`. */
export const orbiterCapabilities = {
  /** Standard error has a replay position and is acknowledged. */
  stderrAck: 'stderr-ack',
  /** `welcome` and `spawn_result` prove which process is hosted. */
  processIdentity: 'process-identity',
  processList: 'process-list',
  /** The agent's MCP connection goes through a port of the Orbiter to whichever back end is there. */
  mcpForwarder: 'mcp-forwarder',
  /** MCP sessions between agent and back end stay paired when the next back end takes over. */
  mcpHandover: 'mcp-handover',
  pty: 'pty',
  ptyOrderedActions: 'pty-ordered-actions',
  ptyScreenSnapshot: 'pty-screen-snapshot',
  ptyExitScreen: 'pty-exit-screen',
  /** Output that was dropped because the back end reads slowly comes back as a live `pty_snapshot`. */
  ptyResync: 'pty-resync',
  ptyResyncLean: 'pty-resync-lean',
  ptyStatusReport: 'pty-status-report',
  ptyScreenRead: 'pty-screen-read',
  ptyScreenText: 'pty-screen-text',
  ptyScreenLines: 'pty-screen-lines',
  ptyScreenWait: 'pty-screen-wait',
  ptyHangup: 'pty-hangup',
} as const

export type OrbiterCapability = (typeof orbiterCapabilities)[keyof typeof orbiterCapabilities]

/** A process as it survives the reuse of its pid. */
export interface HostedProcess {
  pid: number
  startIdentity: string
}

/* From the back end to the Orbiter */

export type OrbiterCommand =
  | HelloCommand
  | SpawnCommand
  | StopCommand
  | AttachCommand
  | SendCommand
  | AckCommand
  | McpUpstreamCommand
  | ProcessListCommand
  | PtyAttachCommand
  | PtyInputCommand
  | PtyResizeCommand
  | PtyActionCommand
  | PtyScreenCommand
  | PtyTextCommand
  | PtyWaitCommand
  | PtyHangupCommand

/** The first frame on a socket. */
export interface HelloCommand {
  t: 'hello'
  proto: typeof orbiterProtocol
  token: string
  /** Asks only for the welcome; the Orbiter answers it also while another back end is connected. */
  probe?: true
}

/** Starts the hosted program, once in an Orbiter's life; answered by `spawn_result`. */
export interface SpawnCommand {
  t: 'spawn'
  launch: HostedLaunch
}

export interface HostedLaunch {
  /** The program's file, then its arguments. */
  argv: string[]
  cwd: string
  /** The whole environment; nothing of the Orbiter's own is added. */
  env: Record<string, string>
  /** Present for a program in a terminal; without it the program speaks JSON-RPC over its standard input and output. */
  pty?: { cols: number; rows: number }
}

/**
 * Ends the hosted program with all that it started, then the Orbiter. From the answer, `stopping`, on it takes neither
 * connections nor input. Also taken right after a `reject` that was not for `auth`.
 */
export interface StopCommand {
  t: 'stop'
}

/** Asks for everything after the last frames that the back end has stored. */
export interface AttachCommand {
  t: 'attach'
  fromRx: number
  fromTx: number
  /** The same for the agent's error output. Only with `stderr-ack`. */
  fromStderr?: number
}

/**
 * A line for the agent's standard input; confirmed by the `tx` frame that carries it with its number. Lines may hold
 * what a person typed to sign in, so an Orbiter keeps them in its memory alone.
 */
export interface SendCommand {
  t: 'send'
  line: string
}

/** Everything up to these numbers is stored, so the Orbiter may forget it. */
export interface AckCommand {
  t: 'ack'
  rx: number
  tx: number
  /** The same for the agent's error output. Only with `stderr-ack`. */
  stderr?: number
}

/** Where the forwarder sends the agent's MCP requests; null holds them back. Answered by `mcp_upstream_result`. */
export interface McpUpstreamCommand {
  t: 'mcp_upstream'
  port: number | null
}

export interface ProcessListCommand {
  t: 'process_list'
  id: number
}

/** Each member asks for what the capability of the same name offers. */
export interface PtyAttachCommand {
  t: 'pty_attach'
  screen?: true
  /** The last output that the back end already holds. Only with `screen`. */
  heldThrough?: number
  exitScreen?: true
  resync?: true
  lean?: true
}

export interface PtyInputCommand {
  t: 'pty_input'
  b64: string
}

export interface PtyResizeCommand {
  t: 'pty_resize'
  cols: number
  rows: number
}

/** Answered by `pty_action_result`. The same frame again, after a reconnect, is applied once. */
export interface PtyActionCommand extends OrderedPtyAction {
  t: 'pty_action'
}

export interface OrderedPtyAction {
  producerId: string
  /** Position in the producer's stream, from 1. */
  seq: number
  /** See `actionText`. */
  digest: string
  action: HostedAction
  /** The output that the producer had seen. */
  seenOutputSeq: number
}

export type HostedAction = { kind: 'input'; b64: string } | { kind: 'resize'; cols: number; rows: number }

export interface PtyScreenCommand {
  t: 'pty_screen'
  id: number
}

/** The last `rows` rows as text; with `indexed` as numbered lines; with `after` the numbered lines after a mark. */
export interface PtyTextCommand {
  t: 'pty_text'
  id: number
  rows: number
  indexed?: true
  after?: ScreenMark
}

/** Answered once the text stands on the screen, at `from` or later. */
export interface PtyWaitCommand {
  t: 'pty_wait'
  id: number
  needle: string
  from?: ScreenMark
}

/** Has a later `stop` end the shell like a closed window does, which some jobs outlive. Only with `pty-hangup`. */
export interface PtyHangupCommand {
  t: 'pty_hangup'
}

/* From the Orbiter to the back end */

export type OrbiterReport =
  | WelcomeReport
  | RejectReport
  | SpawnReport
  | StoppingReport
  | LineReport
  | StderrReport
  | ExitReport
  | LiveReport
  | StatusReport
  | McpUpstreamReport
  | ProcessListReport
  | PtySnapshotReport
  | PtyOutputReport
  | PtyExitReport
  | PtyActionReport
  | PtyScreenReport
  | PtyTextReport
  | PtyWaitReport

export interface WelcomeReport {
  t: 'welcome'
  proto: number
  capabilities: string[]
  /** The last numbers given out so far. */
  rx: { hwm: number }
  tx: { hwm: number }
  stderr?: { hwm: number }
  /** Null until a program was started. */
  agentPid: number | null
  processIdentity?: HostedProcess
  /** The forwarder's own port. */
  mcpPort?: number
}

export interface RejectReport {
  t: 'reject'
  /** `auth`: the token is wrong. `busy`: another back end is connected. */
  reason: 'auth' | 'busy' | (string & {})
}

export type SpawnReport =
  | { t: 'spawn_result'; agentPid: number; processIdentity?: HostedProcess }
  /** No program runs. `code` as the operating system names it, such as `ENOENT`. */
  | { t: 'spawn_result'; error: string; code?: string }

export interface StoppingReport {
  t: 'stopping'
}

/** `rx`: the agent wrote the line. `tx`: the agent is given the line. Each direction counts from 1 without gaps. */
export interface LineReport {
  t: 'frame'
  dir: 'rx' | 'tx'
  seq: number
  line: string
}

export interface StderrReport {
  t: 'stderr'
  seq: number
  b64: string
  /** Chunks that were dropped; ends right before this one. */
  gap?: { from: number; to: number }
}

/** Comes after the agent's last line, and again in every replay. */
export interface ExitReport {
  t: 'exit'
  code: number | null
  signal: string | null
  /** Milliseconds. Older Orbiters don't say. */
  at?: number
  /** The first line to the agent that it was gone for already, by its number. Absent when it got all. */
  lostTx?: number
}

/** The replay is complete; what follows happens now. */
export interface LiveReport {
  t: 'live'
}

/** Why the agent's output is held back, or null when it flows. Sent on every change, and before `live` when held. */
export interface StatusReport {
  t: 'status'
  reason: AgentPauseReason | null
}

/** `record-too-large`: the agent wrote a line above the record limit. `unacknowledged`: too much waits to be stored. */
export type AgentPauseReason = 'record-too-large' | 'unacknowledged' | (string & {})

export interface McpUpstreamReport {
  t: 'mcp_upstream_result'
  port: number | null
  /** The forwarder stays as it was. */
  error?: string
}

export interface ProcessListReport {
  t: 'process_list_result'
  id: number
  /** The hosted program first, then what it started. Absent when the processes could not be read. */
  processes?: ListedProcess[]
}

export interface ListedProcess {
  pid: number
  parentPid: number
  command: string
  /** ISO time. */
  startedAt?: string
}

export interface OutputChunk {
  seq: number
  b64: string
}

export interface PtySnapshotReport {
  t: 'pty_snapshot'
  /** Numbered without gaps; ends with `outputHwm`. */
  output: OutputChunk[]
  outputHwm: number
  actionHwm: number
  /** The first number that the Orbiter still holds; `outputHwm` + 1 when `output` is empty, but for the lean form. */
  outputStartSeq?: number
  /** What the terminal shows, when it was asked for; left out when it can't be drawn. A live snapshot always has it. */
  screen?: ScreenModel
  /** The newest program status sequences, as written, that `output` doesn't contain. */
  statusReport?: string[]
  exit?: PtyExit
  /** Brings a terminal to the state in which the first held output found it. */
  restoreAtBufferStart?: string
  altAtBufferStart?: boolean
  /** The lean form: chunks already reflected in `screen`, in rising order, gaps allowed. */
  covered?: OutputChunk[]
  /** The newest output that a producer of input had seen. Only in the lean form. */
  inputSeenOutputSeq?: number
}

export interface PtyOutputReport extends OutputChunk {
  t: 'pty_output'
}

export interface PtyExit {
  code: number | null
  signal: string | null
  /** Milliseconds. Older Orbiters don't say. */
  at?: number
  /** What the terminal showed at the end, as far as the back end asked for it. */
  screen?: ScreenModel
  text?: ScreenText
  lines?: ScreenLines
}

export interface PtyExitReport extends PtyExit {
  t: 'pty_exit'
}

export interface PtyActionReport extends PtyActionResult {
  t: 'pty_action_result'
}

export interface PtyActionResult {
  producerId: string
  seq: number
  /** `pending`: taken, not yet applied. `unknown`: can't be told. Anything else was not applied, and `code` says why. */
  status: 'applied' | 'pending' | 'unknown' | 'rejected' | (string & {})
  code?: PtyActionCode
  /** The next number that the producer must send. */
  expectedSeq?: number
  /** Position among all actions applied to this terminal. */
  serverOrder?: number
  /** How many bytes of input were applied so far. */
  inputBytes?: number
}

export type PtyActionCode =
  | 'queue-full'
  | 'invalid-action'
  | 'session-mismatch'
  | 'history-expired'
  | 'sequence-gap'
  | 'sequence-conflict'
  | 'write-failed'
  | (string & {})

export interface PtyScreenReport {
  t: 'pty_screen_result'
  id: number
  screen?: ScreenModel
  /** Why there is no screen. `stale`: the model is behind the output. */
  declined?: string
}

/** The terminal's text. Has neither text nor lines when the screen can't be read. */
export interface PtyTextReport {
  t: 'pty_text_result'
  id: number
  text?: ScreenText
  lines?: ScreenLines
}

export interface PtyWaitReport {
  t: 'pty_wait_result'
  id: number
  /** `declined`: no longer watched; the back end searches on from `from`. */
  outcome: 'matched' | 'exited' | 'declined'
  reason?: string
  from?: ScreenMark
}
