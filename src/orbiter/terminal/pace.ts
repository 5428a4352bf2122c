import type { Pty } from './pty.ts'

const maxWaitingBytes = 512 * 1024
const checkMs = 50
/** A reader that took nothing for so long has stopped, and is told later what it missed. */
const patienceMs = 1000

/** Slows a program down to the pace of its reader, as every terminal does, but holds it up for nobody who doesn't read. */
export class Pace {
  readonly #pty: Pty
  #waitingBytes = 0
  #lastReadAt = 0
  #check: NodeJS.Timeout | undefined

  constructor(pty: Pty) {
    this.#pty = pty
  }

  /** A reader begins, with everything in hand. */
  start(): void {
    this.#waitingBytes = 0
    this.#lastReadAt = performance.now()
    this.#resume()
  }

  wrote(bytes: number): void {
    this.#waitingBytes += bytes
    if (this.#check || this.#waitingBytes < maxWaitingBytes || !this.#isReading()) return
    this.#pty.pause()
    // The last output of a program that has ended is lost when it isn't read soon.
    this.#check = setInterval(() => {
      if (!this.#isReading() || !isRunning(this.#pty.pid)) this.#resume()
    }, checkMs)
  }

  read(bytes: number): void {
    this.#waitingBytes -= bytes
    this.#lastReadAt = performance.now()
    if (this.#waitingBytes < maxWaitingBytes / 2) this.#resume()
  }

  #isReading(): boolean {
    return performance.now() - this.#lastReadAt < patienceMs
  }

  #resume(): void {
    if (!this.#check) return
    clearInterval(this.#check)
    this.#check = undefined
    this.#pty.resume()
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
