import { spawn, type ChildProcess } from 'node:child_process'
import { createInterface } from 'node:readline'
import { recordOf } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Combo } from '#contract/hotkeys/combos.ts'

export interface HelperMenuItem {
  id: number
  label: string
  kind: 'normal' | 'separator' | 'checkbox'
  enabled: boolean
  checked: boolean
  /** PNG in base64; empty for none. */
  icon: string
  items: HelperMenuItem[]
}

/** A line that the helper reads. Each is the whole of its part, so the last one of each part makes a new helper equal. */
export type HelperOrder =
  | { part: 'tray'; icon: string; toolTip: string }
  | { part: 'menu'; items: HelperMenuItem[] }
  | { part: 'hotkeys'; keys: (Combo & { id: number })[] }

/** A line that the helper writes. */
export type HelperReport =
  | { event: 'click' }
  | { event: 'chosen'; id: number }
  | { event: 'pressed'; id: number }
  /** The keys that it holds now; others are taken. */
  | { event: 'held'; ids: number[] }

export interface HelperCommand {
  program: string
  args: readonly string[]
}

export interface HelperLink {
  /** Settles when there is no helper any more, nor will be. */
  gone: Promise<void>
  send(order: HelperOrder): void
  close(): void
}

const maxRestarts = 3

/**
 * A program that stays for as long as Orvane, and does what the desktop offers to scripts alone. It ends when its standard
 * input does, so it never outlives us. One that dies is started anew.
 */
export function startHelper(
  { program, args }: HelperCommand,
  onReport: (report: HelperReport) => void,
  logger: ScopedLogger,
): HelperLink {
  const orders = new Map<HelperOrder['part'], HelperOrder>()
  let restarts = 0
  let isClosed = false
  let child: ChildProcess
  const gone = Promise.withResolvers<void>()

  const write = (order: HelperOrder) => void child.stdin?.write(`${JSON.stringify(order)}\n`)
  const start = () => {
    child = spawn(program, args, { stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true })
    child.stdin!.on('error', () => {})
    createInterface(child.stdout!).on('line', (line) => {
      const report = readReport(line)
      if (report) onReport(report)
      else logger.debug('the desktop helper said something else', { line })
    })
    let complaint = ''
    child.stderr!.on('data', (text: Buffer) => (complaint = `${complaint}${text.toString()}`.slice(-2000)))
    child.once('error', (err) => {
      logger.warn('the desktop helper could not be started', { err })
      gone.resolve()
    })
    child.once('exit', (code) => {
      if (isClosed) return gone.resolve()
      logger.warn('the desktop helper ended', { code, complaint })
      if (restarts++ < maxRestarts) start()
      else gone.resolve()
    })
    orders.values().forEach(write)
  }
  start()

  return {
    gone: gone.promise,
    send(order) {
      orders.set(order.part, order)
      write(order)
    },
    close() {
      isClosed = true
      child.stdin!.end()
    },
  }
}

function readReport(line: string): HelperReport | null {
  let report: Record<string, unknown> | undefined
  try {
    report = recordOf(JSON.parse(line))
  } catch {
    return null
  }
  const { event, id, ids } = report ?? {}
  if (event === 'click') return { event }
  if ((event === 'chosen' || event === 'pressed') && typeof id === 'number') return { event, id }
  if (event === 'held' && Array.isArray(ids)) return { event, ids: ids.filter((each) => typeof each === 'number') }
  return null
}
