import type { Readable, Writable } from 'node:stream'

/** A conversation with one page, or with the browser itself. */
export interface DevtoolsSession {
  /** Rejects when the browser refuses, or when the page or the browser goes away first. */
  send<Result = unknown>(method: string, params?: object): Promise<Result>
  on<Params = unknown>(method: string, listener: (params: Params) => void): () => void
}

export interface Devtools {
  browser: DevtoolsSession
  attach: (targetId: string) => Promise<DevtoolsSession>
  /** The session of a caller who attaches by itself, and passes whole conversations on. */
  sessionOf: (sessionId: string) => DevtoolsSession
  /** Hears the events of every session; that of the browser has the empty id. */
  onEvent: (listener: EventListener) => () => void
}

type EventListener = (sessionId: string, method: string, params: Message['params']) => void

export class DevtoolsError extends Error {
  override readonly name = 'DevtoolsError'
}

/** Whoever should have answered is gone; for most commands that is as good as done. */
export class DevtoolsGoneError extends DevtoolsError {}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: { sessionId?: string }
  result?: unknown
  error?: { message: string }
}

/** How the browser refuses much of what it is asked while a document of another process takes the page over. */
const changingDocuments = 'Not attached to an active page'

/** Speaks the browser's DevTools protocol over the two pipes of `--remote-debugging-pipe`. */
export function connectDevtools(toBrowser: Writable, fromBrowser: Readable): Devtools {
  interface Waiting {
    sessionId: string
    method: string
    params: object
    resolve(result: never): void
    reject(error: Error): void
  }
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Set<(params: never) => void>>()
  const eventListeners = new Set<EventListener>()
  let lastId = 0
  let isOpen = true

  const post = (one: Waiting) => {
    const { sessionId, method, params } = one
    if (!isOpen) return one.reject(new DevtoolsGoneError(`${method}: the browser has ended`))
    waiting.set(++lastId, one)
    toBrowser.write(`${JSON.stringify({ id: lastId, method, params, ...(sessionId && { sessionId }) })}\0`)
  }

  /**
   * What goes to the document's own process waits in the browser until the change is over. This command is answered even
   * while a script of the new document hangs.
   */
  const postAfterChange = (one: Waiting) =>
    post({ ...one, method: 'Performance.getMetrics', params: {}, resolve: () => post(one) })

  const createSession = (sessionId: string): DevtoolsSession => ({
    send: (method, params = {}) =>
      new Promise((resolve, reject) => post({ sessionId, method, params, resolve, reject })),
    on(method, listener) {
      const key = `${sessionId} ${method}`
      const known = listeners.get(key) ?? new Set()
      listeners.set(key, known.add(listener))
      return () => void known.delete(listener)
    },
  })

  const abandon = (reason: string, isMeant: (one: Waiting) => boolean) => {
    for (const [id, one] of waiting) {
      if (!isMeant(one)) continue
      waiting.delete(id)
      one.reject(new DevtoolsGoneError(`${one.method}: ${reason}`))
    }
  }

  const take = ({ id, sessionId = '', method, params, result, error }: Message) => {
    if (id !== undefined) {
      const one = waiting.get(id)
      waiting.delete(id)
      if (one && error?.message === changingDocuments) postAfterChange(one)
      else if (error) one?.reject(new DevtoolsError(`${one.method}: ${error.message}`))
      else one?.resolve(result as never)
      return
    }
    for (const listener of listeners.get(`${sessionId} ${method}`) ?? []) listener(params as never)
    for (const listener of eventListeners) listener(sessionId, method ?? '', params)
    // The session lives on and takes commands for the page's next process.
    if (method === 'Inspector.targetCrashed') abandon('the page has crashed', (one) => one.sessionId === sessionId)
    if (method !== 'Target.detachedFromTarget') return
    abandon('the page has gone', (one) => one.sessionId === params?.sessionId)
    for (const key of listeners.keys()) if (key.startsWith(`${params?.sessionId} `)) listeners.delete(key)
  }

  const parts: Buffer[] = []
  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...parts.splice(0), chunk.subarray(start, end)]).toString('utf8')
      start = end + 1
      try {
        take(JSON.parse(text) as Message)
      } catch (err) {
        // A listener's fault is the program's to report; the messages behind this one must still be taken.
        process.nextTick(() => {
          throw err
        })
      }
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
  const end = () => {
    isOpen = false
    abandon('the browser has ended', () => true)
  }
  fromBrowser.on('close', end)
  // Speaking with a browser that has just died fails; `close` tells everyone who waits.
  for (const pipe of [toBrowser, fromBrowser]) pipe.on('error', () => {})

  const browser = createSession('')
  return {
    browser,
    sessionOf: createSession,
    onEvent(listener) {
      eventListeners.add(listener)
      return () => void eventListeners.delete(listener)
    },
    async attach(targetId) {
      const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', {
        targetId,
        flatten: true,
      })
      return createSession(sessionId)
    },
  }
}
