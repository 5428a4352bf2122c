import { isRecord, parseJson } from '#common/json/read.ts'
import { CodedError, readErrorAnswer } from '#common/server/coded-error.ts'
import { clientIdHeader, repeatableMs, requestIdHeader } from '#common/server/http.ts'
import type { RequestMethod } from '#contract/requests/calls.ts'
import {
  checkAttachmentUploadInput,
  checkReadFileInput,
  fileDescriptionHeader,
  readFileAnswer,
} from '#contract/requests/file-bytes.ts'
import { buildRequestCall, requestHeaders } from '#contract/requests/http.ts'
import { takeCallersSignal } from './abort-signal.ts'
import { blockedUploadCode, ConnectionLostError } from './errors.ts'
import type { RequestLanes } from './request-lanes.ts'

export interface HttpRequestsOptions {
  baseUrl: string
  token: string | undefined
  clientId: string
  lanes: RequestLanes
  /** Requests wait for it. */
  ready: Promise<unknown>
  /** The server does not take the token any more. */
  refused: () => void
  /** Names the running server while there is a line to it, unless it is too old to know a request again. */
  serverRun: () => string | undefined
}

/** For how long a request without an answer is sent again. */
const patienceMs = 10_000
const retryPauseMs = 500

/** After so long a request has arrived, though its answer may take longer. */
const underwayMs = 250

/** Resolves if a page that has ended is shown again after all. */
let shownAgain: Promise<void> | undefined
globalThis.addEventListener?.('pagehide', () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  shownAgain = promise
  const comeBack = () => {
    shownAgain = undefined
    resolve()
  }
  addEventListener('pageshow', comeBack, { once: true })
})

/** Carries calls of the contract as HTTP requests. */
export function createHttpRequests({
  baseUrl,
  token,
  clientId,
  lanes,
  ready,
  refused,
  serverRun,
}: HttpRequestsOptions) {
  const identity = { [clientIdHeader]: clientId }
  let line = new AbortController()

  let requestCount = 0
  /** The requests that wait to be sent again, by their numbers, each with what lets it go. */
  const waiting = new Map<number, (settled: () => void) => void>()
  let isHeld = false

  /** One pause for all: they go out again in the order in which they were made. Answers what tells that one is settled. */
  function pauseBeforeRetry(number: number): Promise<() => void> {
    if (!isHeld) setTimeout(sendWaiting, retryPauseMs)
    isHeld = true
    return new Promise((resolve) => waiting.set(number, resolve))
  }
  async function sendWaiting(): Promise<void> {
    const turns = [...waiting].sort(([number], [other]) => number - other)
    waiting.clear()
    for (const [, goOn] of turns) {
      // On another connection of the browser, the next one could overtake it.
      await new Promise<void>((resolve) => {
        setTimeout(resolve, underwayMs)
        goOn(resolve)
      })
    }
    isHeld = waiting.size > 0
    if (isHeld) setTimeout(sendWaiting, retryPauseMs)
  }

  function refusal(status: number, body: string): Error {
    if (status === 401) refused()
    const answer = parseJson(body)
    // An answer in other words is that of somebody on the way, who could not reach the back end.
    const isOurs = isRecord(answer) && typeof answer.error === 'string'
    if (!isOurs && status >= 502) return new ConnectionLostError(new Error(`HTTP ${status}`))
    if (!isOurs && status === 413) {
      return new CodedError(blockedUploadCode, 'The proxy in front of Orvane refuses requests of this size.')
    }
    return readErrorAnswer(status, body)
  }

  async function request<Answer>(
    { entry }: RequestMethod,
    args: unknown[],
    signal: AbortSignal | undefined,
    read: (response: Response) => Promise<Answer>,
  ): Promise<Answer> {
    const call = buildRequestCall(entry, args)
    const isRepeatable = call.method !== 'GET' && !entry.ownHandler
    const headers = {
      ...requestHeaders(call, token),
      ...identity,
      ...(isRepeatable && { [requestIdHeader]: crypto.getRandomValues(new Uint8Array(16)).toHex() }),
    }
    const send = async () => {
      signal?.throwIfAborted()
      try {
        const response = await fetch(new URL(call.path, baseUrl), {
          method: call.method,
          headers,
          body: call.body ?? null,
          // Chromium would make equal requests wait for each other, to answer them from its cache.
          cache: 'no-store',
          signal: signal ? AbortSignal.any([signal, line.signal]) : line.signal,
        })
        if (!response.ok) throw refusal(response.status, await response.text())
        return await read(response)
      } catch (err) {
        signal?.throwIfAborted()
        if (!(err instanceof TypeError)) throw err
        // The browser breaks off what a page has asked for when that ends. The back end does it all the same, so a page that
        // still noted a failure would have the next one do it again.
        await shownAgain
        throw new ConnectionLostError(err)
      }
    }
    const sendWhenReady = async () => {
      await ready
      return isRepeatable ? sendUntilAnswered(send) : send()
    }
    return lanes.run(entry.lane, sendWhenReady, signal)
  }

  /** What changes something may have arrived when the line broke. The server does it once, however often it is asked. */
  async function sendUntilAnswered<Answer>(send: () => Promise<Answer>): Promise<Answer> {
    const number = ++requestCount
    // Two prompts, or two names for a task, must not change places.
    let settled = isHeld ? await pauseBeforeRetry(number) : undefined
    const [run, sentAt] = [serverRun(), Date.now()]
    let giveUpAt = Infinity
    for (;;) {
      try {
        return await send()
      } catch (err) {
        if (!(err instanceof ConnectionLostError) || run === undefined) throw err
        giveUpAt = Math.min(giveUpAt, Date.now() + patienceMs)
        do {
          settled?.()
          settled = await pauseBeforeRetry(number)
        } while (serverRun() === undefined && Date.now() < giveUpAt)
        if (serverRun() !== run || Date.now() > Math.min(giveUpAt, sentAt + repeatableMs)) throw err
      } finally {
        settled?.()
      }
    }
  }

  async function readFile(method: RequestMethod, args: unknown[], signal: AbortSignal | undefined) {
    const [path, range] = args
    checkReadFileInput(path, range)
    const { header, bytes } = await request(method, [path, range], signal, async (response) => ({
      header: response.headers.get(fileDescriptionHeader),
      bytes: new Uint8Array(await response.arrayBuffer()),
    }))
    return readFileAnswer(header, bytes)
  }

  async function uploadAttachment({ entry }: RequestMethod, args: unknown[]): Promise<unknown> {
    const [input, options] = args
    checkAttachmentUploadInput(input)
    const onProgress = isRecord(options) && typeof options.onProgress === 'function' ? options.onProgress : undefined
    const { path } = buildRequestCall(entry, args)
    const { bytes } = input
    // A view may be a small part of a large buffer.
    const body = ArrayBuffer.isView(bytes)
      ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength).slice()
      : bytes
    await ready

    const headers = {
      ...requestHeaders({ method: 'POST', path }, token),
      ...identity,
      'Content-Type': 'application/octet-stream',
    }
    const send = () => {
      // `fetch` does not tell how much of a body has gone out.
      const upload = new XMLHttpRequest()
      upload.open('POST', new URL(path, baseUrl))
      for (const [name, value] of Object.entries(headers)) upload.setRequestHeader(name, value)
      const { signal } = line
      const breakOff = () => upload.abort()
      signal.addEventListener('abort', breakOff)
      upload.onloadend = () => signal.removeEventListener('abort', breakOff)
      return new Promise((resolve, reject) => {
        upload.upload.onprogress = ({ lengthComputable, loaded, total }) => {
          if (lengthComputable && total > 0) onProgress?.(loaded / total)
        }
        upload.onerror = upload.onabort = () => {
          // A file that was changed or deleted since it was chosen fails in the same way, and says so when it is read.
          const read = body instanceof Blob ? body.slice(0, 1).arrayBuffer() : Promise.resolve()
          read.then(() => reject(new ConnectionLostError()), reject)
        }
        upload.onload = () => {
          const { status, responseText } = upload
          if (status < 200 || status > 299) return reject(refusal(status, responseText))
          try {
            resolve(JSON.parse(responseText))
          } catch (err) {
            reject(err as Error)
          }
        }
        upload.send(body)
      })
    }
    // By its id, the back end knows an upload again whose answer was lost.
    return input.uploadId === undefined ? send() : sendUntilAnswered(send)
  }

  async function send(method: RequestMethod, args: unknown[]): Promise<unknown> {
    const signal = takeCallersSignal()
    switch (method.name) {
      case 'agent.uploadAttachment':
        return uploadAttachment(method, args)
      case 'app.readFile':
      case 'app.readFileForPreview':
        return readFile(method, args, signal)
      default:
        return request(method, args, signal, (response) => response.json())
    }
  }

  return {
    send,
    /** On a dead line the browser waits for answers for many minutes, and whatever is asked next waits for a free place. */
    breakOff(): void {
      line.abort(new TypeError('The line has fallen silent'))
      line = new AbortController()
    },
  }
}
