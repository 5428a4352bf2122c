/*
 * Turns whatever a browser operation throws into an answer with a code and a message that says
 * what to do next, and checks that the value of an evaluated expression can go out as JSON. An
 * error that a step raised on purpose passes through as it is; another is recognised by its name
 * or its text, and falls back to the code `failed`. The first check that matches decides, so their
 * order matters.
 */
import { stripVTControlCharacters } from 'node:util'
import { browserLimits, type BrowserError, type PageOperation } from '#common/browser/operations.ts'
import { toJson } from '#common/json/read.ts'
import { clipText } from '#common/text/clip-text.ts'
import { errorMessage } from '#common/text/error-message.ts'

/** A step of the driver raises it to choose the code and the message of its answer. */
export class BrowserOperationError extends Error {
  override name = 'BrowserOperationError'
  readonly error: BrowserError

  constructor(code: BrowserError['code'], message: string) {
    super(message)
    this.error = { code, message }
  }
}

export const tabClosed = () => new BrowserOperationError('not-attached', 'The tab closed. Open it again, then retry.')

const timeoutMessages: Partial<Record<PageOperation['kind'], string>> = {
  act: 'The element did not become ready for the action in time (it may be hidden, covered or disabled). Take a snapshot to see the page as it is now, then retry or pick another element.',
  'wait-for':
    'The condition did not hold within the timeout. Take a snapshot to see the page as it is, then wait on something it shows or with a longer timeout.',
}
const slowPage = 'The page did not answer in time. Take a snapshot to see whether it is still loading, then retry.'
const maxMessageLength = 500

export function toBrowserError(error: unknown, { kind }: Pick<PageOperation, 'kind'>): BrowserError {
  if (error instanceof BrowserOperationError) return error.error
  const message = errorMessage(error)
  if ((error instanceof Error && error.name === 'TimeoutError') || /Timeout \d+ms exceeded/.test(message)) {
    // Only some kinds have a message of their own: `act` hears of hidden or covered elements,
    // while a kind without an entry gets `slowPage`.
    return { code: 'timeout', message: timeoutMessages[kind] ?? slowPage }
  }
  if (/target page, context or browser has been closed/i.test(message)) {
    return {
      code: 'not-attached',
      message: 'The page went away while the operation ran. Retry once; if it fails again, open the tab again.',
    }
  }
  if (message.includes('net::ERR_')) {
    const name = /net::ERR_[A-Z_]+/.exec(message)?.[0] ?? 'a network error'
    return {
      code: 'failed',
      message: `The page did not load (${name}). Check the address, or whether the server is running, and navigate again.`,
    }
  }
  return {
    code: 'failed',
    message: `${cleanMessage(message)} Take a snapshot to see the page as it is now before retrying.`,
  }
}

/** The first line of a message, without the name of the library's method. */
function cleanMessage(message: string): string {
  const [line = ''] = stripVTControlCharacters(message).split('\n')
  // `locator.click: Error: No such node` becomes `No such node.`: the prefix goes, and the full
  // stop lets the caller add a sentence of its own.
  const text = clipText(line.replace(/^(\w+\.\w+: )?(Error: )?/, '').trim(), maxMessageLength)
  return /[.!?]$/.test(text) ? text : `${text}.`
}

export function checkEvaluateResult(value: unknown): { ok: true; value: unknown } | { ok: false; message: string } {
  // An expression without a result has still succeeded. JSON has no `undefined`, so `null` goes
  // out.
  if (value === undefined) return { ok: true, value: null }
  const json = toJson(value)
  if (json === undefined) {
    const message =
      'The expression returned a value that is not JSON. Return a plain object, array, string or number instead.'
    return { ok: false, message }
  }
  const { evaluateResultMaxChars } = browserLimits
  // The limit counts the characters of the JSON text: a string of 10 plain letters takes 12 with
  // its quotes. A value exactly at the limit passes.
  if (json.length <= evaluateResultMaxChars) return { ok: true, value }
  return {
    ok: false,
    message: `The result is ${json.length} characters of JSON, over the ${evaluateResultMaxChars} limit. Return a smaller value, such as a count or a slice.`,
  }
}
