import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { hasExited } from '#backend/foundation/processes/kill.ts'
import { watchUnreadInput } from '#backend/foundation/processes/unread-input.ts'
import { LineBuffer, MessageTooLargeError } from '#backend/foundation/files/line-buffer.ts'
import {
  wireLimits,
  type AckCommand,
  type AgentPauseReason,
  type AttachCommand,
  type ExitReport,
  type HostedLaunch,
  type HostedProcess,
  type OrbiterCommand,
  type OrbiterReport,
} from '#common/orbiter/frames.ts'
import type { BackEndLink, Feed } from '../link.ts'
import { log } from '../log.ts'
import { endFamily } from '../process-family.ts'
import type { HostedProgram } from '../program.ts'
import { RecentChunks } from '../recent-chunks.ts'
import { identityOfChild } from '../start-identity.ts'
import { Journal } from './journal.ts'

/** An agent that has written so much that nobody stored waits until a back end comes. */
const maxUnstoredBytes = 1024 ** 3
const maxStderrBytes = 256 * 1024
/** What an agent started may keep its output open after it has ended; what it wrote itself has come by then. */
const lastWordsMs = 500
/** When the computer shuts down, an agent may get its signal, and end, a moment before this program gets its own. */
const shutdownMs = 1000

/** An agent program that speaks JSON-RPC, one message a line, and what of that no back end has stored yet. */
export class HostedAgent implements HostedProgram {
  identity: HostedProcess | undefined
  readonly #child: ChildProcessWithoutNullStreams
  readonly #journal: Journal
  readonly #stderr = new RecentChunks(maxStderrBytes)
  readonly #lines = new LineBuffer(wireLimits.maxRecordBytes)
  #link: BackEndLink | null = null
  #pause: AgentPauseReason | null = null
  #exit: ExitReport | null = null
  #isEndedByUs = false
  /** The number of the first line that could not be written. */
  #lostTx: number | undefined

  /** Fails when the operating system refuses to start the program. */
  static async start(launch: HostedLaunch, folder: string): Promise<HostedAgent> {
    const [file = '', ...args] = launch.argv
    const child = spawn(file, args, {
      cwd: launch.cwd,
      env: launch.env,
      // A group of its own, so that it can be ended with all that it started.
      detached: process.platform !== 'win32',
      windowsHide: true,
    })
    const identity = child.pid === undefined ? undefined : identityOfChild(child.pid)
    const agent = new HostedAgent(child, new Journal(folder))
    await once(child, 'spawn')
    agent.identity = await identity
    return agent
  }

  private constructor(child: ChildProcessWithoutNullStreams, journal: Journal) {
    this.#child = child
    this.#journal = journal
    child.stdout.on('data', (chunk: Buffer) => this.#takeOutput(chunk))
    child.stderr.on('data', (chunk: Buffer) => {
      this.#stderr.push(chunk)
      this.#link?.wake()
    })
    void watchUnreadInput(child.stdin, () => (this.#lostTx ??= this.#journal.last.tx))
    child.on('error', (err) => log('the agent could not be started or signalled', err))
    child.once('exit', (code, signal) => void this.#awaitLastWords({ t: 'exit', code, signal, at: Date.now() }))
  }

  get pid(): number {
    return this.#child.pid!
  }

  get hasExited(): boolean {
    return hasExited(this.#child)
  }

  get last() {
    return { ...this.#journal.last, stderr: this.#stderr.last }
  }

  take(command: OrbiterCommand, link: BackEndLink): boolean {
    switch (command.t) {
      case 'attach':
        this.#link = link
        if (this.#pause) link.send({ t: 'status', reason: this.#pause })
        link.follow(this.#replay(command))
        return true
      case 'send':
        this.#journal.push('tx', Buffer.from(command.line))
        this.#write(command.line, this.#journal.last.tx)
        link.wake()
        return true
      case 'ack':
        this.#forget(command)
        return true
      default:
        return false
    }
  }

  end(): Promise<void> {
    this.#isEndedByUs = true
    return endFamily(this, 'SIGTERM')
  }

  /** An agent may be gone for a moment before anybody notices. Its exit tells what was sent to it then. */
  #write(line: string, seq: number): void {
    this.#child.stdin.write(`${line}\n`, (err) => {
      if (err) this.#lostTx ??= seq
    })
  }

  #takeOutput(chunk: Buffer): void {
    try {
      for (const line of this.#lines.push(chunk)) this.#keep(line)
    } catch (err) {
      if (!(err instanceof MessageTooLargeError)) throw err
      // Whatever follows would build on a message that nobody ever gets.
      this.#child.stdout.removeAllListeners('data').resume()
      this.#setPause('record-too-large')
      void this.end()
    }
    if (!this.#pause && this.#journal.bytes > maxUnstoredBytes) {
      this.#child.stdout.pause()
      this.#setPause('unacknowledged')
    }
    this.#link?.wake()
  }

  #keep(line: Uint8Array): void {
    if (line.length > 0) this.#journal.push('rx', line)
  }

  #forget({ rx, tx, stderr = 0 }: Omit<AckCommand, 't'>): void {
    this.#journal.forget({ rx, tx })
    this.#stderr.forgetThrough(stderr)
    if (this.#pause === 'unacknowledged' && this.#journal.bytes < maxUnstoredBytes / 2) {
      this.#setPause(null)
      this.#child.stdout.resume()
    }
  }

  #setPause(reason: AgentPauseReason | null): void {
    this.#pause = reason
    this.#link?.send({ t: 'status', reason })
  }

  async #awaitLastWords(exit: ExitReport): Promise<void> {
    let isClosed = false
    const closed = new Promise<void>((resolve) => this.#child.once('close', resolve)).then(() => (isClosed = true))
    for (let seen = -1; !isClosed && (this.#pause === 'unacknowledged' || seen < this.#journal.end);) {
      seen = this.#journal.end
      await Promise.race([closed, sleep(lastWordsMs)])
    }
    this.#keep(this.#lines.flush() ?? new Uint8Array())
    this.#child.stdout.destroy()
    this.#child.stderr.destroy()
    if (exit.signal === 'SIGTERM' && !this.#isEndedByUs) await sleep(shutdownMs)
    this.#exit = exit
    this.#link?.wake()
  }

  /** What the back end hasn't stored, then the word that it is up to date, then whatever happens. */
  #replay({ fromRx, fromTx, fromStderr = 0 }: AttachCommand): Feed {
    this.#forget({ rx: fromRx, tx: fromTx, stderr: fromStderr })
    const from = { rx: fromRx, tx: fromTx }
    const replayEnd = this.#journal.end
    let place = this.#journal.start
    let stderrSeq = fromStderr
    let isLive = false
    let isExitTold = false

    return (): OrbiterReport | undefined => {
      if (stderrSeq < this.#stderr.last) {
        const seq = Math.max(stderrSeq + 1, this.#stderr.first)
        const gap = seq > stderrSeq + 1 && { gap: { from: stderrSeq + 1, to: seq - 1 } }
        stderrSeq = seq
        return { t: 'stderr', seq, b64: this.#stderr.get(seq)!.toString('base64'), ...gap }
      }
      place = Math.max(place, this.#journal.start)
      while (place < (isLive ? this.#journal.end : replayEnd)) {
        const { dir, seq, line } = this.#journal.read(place++)!
        if (seq > from[dir]) return { t: 'frame', dir, seq, line }
      }
      if (this.#exit && !isExitTold && place === this.#journal.end) {
        isExitTold = true
        return { ...this.#exit, ...(this.#lostTx !== undefined && { lostTx: this.#lostTx }) }
      }
      if (isLive) return undefined
      isLive = true
      return { t: 'live' }
    }
  }
}
