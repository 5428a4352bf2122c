import {
  orbiterCapabilities as words,
  type ExitReport,
  type LineReport,
  type OrbiterReport,
  type ProcessListReport,
  type StderrReport,
} from '#common/orbiter/frames.ts'
import { OrbiterProtocolError, OrbiterRecordTooLargeError, OrbiterReplayError } from './errors.ts'
import { frameBytes } from './frame-socket.ts'
import { HostConnection } from './host-connection.ts'
import { maxWaitingActions } from './limits.ts'
import { isSequence } from './reports.ts'

/** The numbers of the last frames that the caller has, by stream. */
export interface AgentPositions {
  rx: number
  tx: number
  /** Used only when the Orbiter accepts acknowledgements of standard error. */
  stderr?: number
}

/** Something that an agent did. The reports come in order. */
export type AgentReport = LineReport | StderrReport | ExitReport

/** Carries lines to an agent and back. */
export abstract class AgentConnection extends HostConnection {
  /** The last number that was seen in each stream. */
  #seen = { rx: 0, tx: 0, stderr: 0 }
  #sends: Promise<unknown> = Promise.resolve()
  #waitingSends = 0
  #waitingSendBytes = 0

  /** Replays the frames after these positions, and then goes live. */
  async attach(
    { rx, tx, stderr = 0 }: AgentPositions,
    onFrame: (frame: AgentReport) => void | Promise<void>,
  ): Promise<{ completeThroughLive: true; rx: number; tx: number }> {
    this.require('ready')
    const { welcome } = this
    if (!isSequence(rx) || !isSequence(tx) || rx > welcome.rx.hwm || tx > welcome.tx.hwm) {
      throw new OrbiterProtocolError('Orbiter replay watermark exceeds this incarnation')
    }
    const takesStderrAck = this.supports(words.stderrAck)
    const fromStderr = takesStderrAck ? stderr : 0
    if (!isSequence(fromStderr) || fromStderr > (welcome.stderr?.hwm ?? 0)) {
      throw new OrbiterProtocolError('Orbiter stderr watermark exceeds this incarnation')
    }
    this.#seen = { rx, tx, stderr: fromStderr }

    const take = async (frame: OrbiterReport) => {
      if (frame.t === 'live') {
        if (this.#seen.rx >= welcome.rx.hwm && this.#seen.tx >= welcome.tx.hwm) return 'complete'
        throw new OrbiterReplayError('Orbiter replay ended before its advertised watermark')
      }
      if (!this.#follow(frame)) throw new OrbiterProtocolError('Unexpected orbiter replay frame')
      await onFrame(frame)
    }
    const begin = { t: 'attach', fromRx: rx, fromTx: tx, ...(takesStderrAck && { fromStderr }) } as const
    await this.replay(begin, take, 'Orbiter replay failed')
    return { completeThroughLive: true, rx: this.#seen.rx, tx: this.#seen.tx }
  }

  /** The next live frame, unchecked; `admitLiveFrame` checks it. */
  read(): Promise<OrbiterReport> {
    return this.wire.read()
  }

  /** Whether frames have arrived that weren't read. */
  get hasUnread(): boolean {
    return this.wire.hasUnread
  }

  admitLiveFrame(frame: OrbiterReport): AgentReport | ProcessListReport {
    this.require('live')
    try {
      if (this.#follow(frame)) return frame
      if (frame.t === 'process_list_result' && this.isAnswer(frame)) return frame
      throw new OrbiterProtocolError('Unexpected orbiter live frame')
    } catch (err) {
      this.close(err as Error)
      throw err
    }
  }

  /** Sends a line to the agent. Completes with its number once the Orbiter has it. */
  async send(line: string): Promise<LineReport> {
    this.require('live')
    const refusal = this.refusalOf(line)
    if (refusal) throw refusal
    const bytes = sendBytes(line)
    if (this.#waitingSends >= maxWaitingActions || this.#waitingSendBytes + bytes > this.limits.maxQueuedBytes) {
      throw new Error('Orbiter dispatch queue is full')
    }
    this.#waitingSends += 1
    this.#waitingSendBytes += bytes
    const isConfirmation = (frame: OrbiterReport): frame is LineReport =>
      frame.t === 'frame' && frame.dir === 'tx' && frame.line === line
    const turn = this.#sends.then(() => {
      this.require('live')
      return this.wire.request({ t: 'send', line }, isConfirmation)
    })
    this.#sends = turn.catch(() => {})
    try {
      const confirmation = await turn
      this.#seen.tx = confirmation.seq
      return confirmation
    } finally {
      this.#waitingSends -= 1
      this.#waitingSendBytes -= bytes
    }
  }

  /**
   * Why a line can never be sent, or null. To be asked before a line is stored: inside a frame it gets longer, and a
   * stored line that can't be sent would break every later connection.
   */
  refusalOf(line: string): Error | null {
    if (line === '' || /[\r\n]/.test(line)) return new Error('Orbiter send requires one complete line')
    const { maxRecordBytes, maxFrameBytes } = this.limits
    if (Buffer.byteLength(line) > maxRecordBytes) return new OrbiterRecordTooLargeError(maxRecordBytes)
    if (sendBytes(line) <= maxFrameBytes) return null
    return new OrbiterRecordTooLargeError(maxFrameBytes, 'Orbiter send exceeds frame limit')
  }

  /** Tells the Orbiter what is stored, so that it can forget that. */
  async ack({ rx, tx, stderr }: AgentPositions): Promise<void> {
    this.require('live')
    const seen = this.#seen
    if (!isSequence(rx) || !isSequence(tx) || rx > seen.rx || tx > seen.tx) {
      throw new OrbiterProtocolError('Cannot acknowledge unobserved orbiter frames')
    }
    const ackedStderr = this.supports(words.stderrAck) ? (stderr ?? 0) : undefined
    if (ackedStderr !== undefined && (!isSequence(ackedStderr) || ackedStderr > seen.stderr)) {
      throw new OrbiterProtocolError('Cannot acknowledge unobserved orbiter stderr')
    }
    await this.wire.write({ t: 'ack', rx, tx, ...(ackedStderr !== undefined && { stderr: ackedStderr }) })
  }

  /** Notes the numbers of a frame. False for a frame that is not the agent's. */
  #follow(frame: OrbiterReport): frame is AgentReport {
    if (frame.t === 'frame') this.#seen[frame.dir] = frame.seq
    else if (frame.t === 'stderr') this.#seen.stderr = advanceStderr(this.#seen.stderr, frame)
    return frame.t === 'frame' || frame.t === 'stderr' || frame.t === 'exit'
  }
}

/** The position after a chunk. Chunks may be lost, but then the next one must say so. */
function advanceStderr(position: number, { seq, gap }: StderrReport): number {
  if (gap && (gap.from !== position + 1 || gap.to >= seq)) {
    throw new OrbiterProtocolError('Orbiter stderr gap does not cover the missing sequences')
  }
  if (seq !== (gap?.to ?? position) + 1) throw new OrbiterProtocolError('Orbiter stderr sequence is not contiguous')
  return seq
}

const sendBytes = (line: string) => frameBytes({ t: 'send', line }).length
