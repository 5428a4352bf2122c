import { CancelledError } from '@tanstack/react-query'
import type { BackendClient } from '../client/backend-client.ts'
import { describeCauseChain, describeValue } from './error-chain.ts'

/** What the back end writes to its log about a failure in a page. */
export interface RendererErrorRecord {
  level: 'warn' | 'error'
  message: string
  stack?: string
  url?: string
  source: 'window.onerror' | 'unhandledrejection' | 'caught'
}

/** A page that fails on every frame must not take the back end with it. */
const maxUnderWay = 10

let client: Pick<BackendClient, 'app'> | undefined
let waiting: RendererErrorRecord[] = []
let underWay = 0

/** Records from before the page reached its back end wait for it. */
export function recordRendererError(record: RendererErrorRecord): void {
  if (!client) {
    if (waiting.length < maxUnderWay) waiting.push(record)
    return
  }
  if (underWay >= maxUnderWay) return
  underWay++
  // A page that can't report has its own console left, where the browser has written the error already.
  const done = () => {
    underWay--
  }
  client.app.recordRendererError(record).then(done, done)
}

export function sendErrorRecordsTo(target: Pick<BackendClient, 'app'>): void {
  client = target
  const records = waiting
  waiting = []
  records.forEach(recordRendererError)
}

/** Browsers report these although nothing is lost by them. */
const benignMessage = /ResizeObserver loop/
const expectedNames = new Set(['AbortError', 'ConnectionLostError'])
const isExpected = (error: Error) => error instanceof CancelledError || expectedNames.has(error.name)

let isInstalled = false

/** Records what nobody caught. */
export function installWindowErrorLogging(): void {
  if (isInstalled) return
  isInstalled = true
  addEventListener('error', ({ message, error, filename }) => {
    const text = message || describeValue(error)
    record(error, {
      level: benignMessage.test(text) ? 'warn' : 'error',
      message: text,
      ...(filename && { url: filename }),
      source: 'window.onerror',
    })
  })
  addEventListener('unhandledrejection', ({ reason }) => {
    const error =
      reason instanceof Error ? reason : new Error(typeof reason === 'string' ? reason : describeValue(reason))
    record(error, {
      level: isExpected(error) ? 'warn' : 'error',
      message: error.message,
      source: 'unhandledrejection',
    })
  })
}

function record(error: unknown, fields: Omit<RendererErrorRecord, 'stack'>) {
  const stack = describeCauseChain(error)
  recordRendererError({ ...fields, ...(stack && { stack }) })
}
