import { pageNames, type MessageFromPage, type MessageToPage } from '#bridge/page-channels.ts'
import { localOrigin } from '../shell.ts'
import type { DevtoolsSession } from './devtools.ts'
import { cloneText, writeOutcome, type Outcome } from './outcome-text.ts'
import type { HoldText } from './page-server.ts'

export interface PausedRequest {
  requestId: string
  frameId: string
  resourceType: string
  request: { url: string }
  redirectedRequestId?: string
  responseErrorReason?: string
  responseStatusCode?: number
}

export type TakeMessage = (message: MessageFromPage, answer: (outcome: Outcome) => void) => void

interface PageLinkOptions {
  session: DevtoolsSession
  mainFrame: string
  take: TakeMessage
  holdText: HoldText
}

interface Context {
  id: number
  uniqueId: string
  origin: string
  auxData: { isDefault: boolean; frameId: string }
}

/**
 * From so many characters on, the page fetches a message itself: DevTools copy and convert it so often that 3 MB take
 * seconds.
 */
const longText = 20_000

/**
 * Carries messages between the main process and the document that a window shows. Frames inside the document share its
 * connection, so everything is checked against the document's own context.
 */
export class PageLink {
  readonly #session: DevtoolsSession
  readonly #mainFrame: string
  readonly #take: TakeMessage
  readonly #holdText: HoldText
  #document: Context | null = null
  #canHear = false
  #isSending = false
  #outbox: string[] = []
  #outboxUnits = 0
  #deliveringUnits = 0
  /** Answers of synchronous messages, and the requests with which the page waits for them. */
  #answers = new Map<number, { text?: string; requestId?: string }>()

  constructor({ session, mainFrame, take, holdText }: PageLinkOptions) {
    this.#session = session
    this.#mainFrame = mainFrame
    this.#take = take
    this.#holdText = holdText
    session.on<{ context: Context }>('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData.isDefault && context.auxData.frameId === mainFrame) this.#begin(context)
    })
    session.on('Runtime.executionContextsCleared', () => this.#begin(null))
    session.on<{ name: string; payload: string; executionContextId: number }>('Runtime.bindingCalled', (call) => {
      if (call.name === pageNames.call && call.executionContextId === this.#document?.id) this.#receive(call.payload)
    })
  }

  get unreadUnits(): number {
    return this.#outboxUnits + this.#deliveringUnits
  }

  send(message: MessageToPage): void {
    this.#post(cloneText.write(message))
    void this.#flush()
  }

  #post(text: string): void {
    this.#outbox.push(text)
    this.#outboxUnits += text.length
  }

  #takeOutbox(): string[] {
    this.#outboxUnits = 0
    return this.#outbox.splice(0)
  }

  /** The document is ready to hear what was sent since the one before it went. */
  begin(): void {
    this.#canHear = true
    void this.#flush()
  }

  /** The path on disk of a file that the document holds under this number. */
  async readFilePath(id: number): Promise<string | null> {
    const uniqueContextId = this.#document?.uniqueId
    const { result } = await this.#session.send<{ result: { objectId?: string } }>('Runtime.evaluate', {
      expression: `${pageNames.hear}.file(${Number(id)})`,
      uniqueContextId,
    })
    if (!result.objectId) return null
    const info = await this.#session.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId })
    return info.path || null
  }

  /** Answers false for a request that is no page's wait for a synchronous answer. */
  takeRequest({ requestId, frameId, request }: PausedRequest): boolean {
    const { pathname } = new URL(request.url)
    if (!pathname.startsWith(pageNames.answers)) return false
    if (frameId === this.#mainFrame) {
      this.#settle(Number(pathname.slice(pageNames.answers.length)), { requestId })
    } else {
      this.#session.send('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' }).catch(() => {})
    }
    return true
  }

  #begin(context: Context | null): void {
    if (this.#canHear) this.#takeOutbox()
    this.#canHear = false
    this.#document = context
    this.#answers.clear()
  }

  #receive(payload: string): void {
    const message = parseMessage(payload)
    if (!message) return
    const [kind, id] = message
    const document = this.#document
    this.#take(message, ([succeeded, value]) => {
      // Numbers start anew in the next document, which did not ask.
      if (this.#document !== document) return
      if (kind === 'sync') this.#settle(id, { text: writeOutcome([succeeded, value]) })
      else this.#post(writeOutcome([succeeded, value], id))
      void this.#flush()
    })
  }

  #settle(id: number, part: { text?: string; requestId?: string }): void {
    const { text, requestId } = { ...this.#answers.get(id), ...part }
    if (text === undefined || requestId === undefined) {
      this.#answers.set(id, part)
      return
    }
    this.#answers.delete(id)
    const responseHeaders = [{ name: 'Content-Type', value: 'text/plain; charset=utf-8' }]
    const body = Buffer.from(text).toString('base64')
    this.#session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body }).catch(() => {})
  }

  /** Sends one batch at a time: order is kept, and a busy page gets fewer, larger ones. */
  async #flush(): Promise<void> {
    if (this.#isSending) return
    this.#isSending = true
    while (this.#canHear && this.#outbox.length > 0) {
      const text = `[${this.#takeOutbox().join()}]`
      this.#deliveringUnits = text.length
      // The document has gone, and its messages with it.
      await this.#deliver(text).catch(() => {})
      this.#deliveringUnits = 0
    }
    this.#isSending = false
  }

  async #deliver(text: string): Promise<void> {
    const { origin, uniqueId: uniqueContextId } = this.#document!
    const call = (functionDeclaration: string, value: string) =>
      this.#session.send<{ result: { value?: unknown } }>('Runtime.callFunctionOn', {
        functionDeclaration,
        arguments: [{ value }],
        uniqueContextId,
        silent: true,
        awaitPromise: true,
      })

    if (text.length >= longText && origin === localOrigin) {
      using held = this.#holdText(text)
      const { result } = await call(fetchText, held.path)
      if (result.value === true) return
    }
    await call(`function (text) { ${pageNames.hear}(text) }`, text)
  }
}

/** Answers whether the page has heard the text. */
const fetchText = `async function (path) {
  const text = await fetch(path).then((answer) => (answer.ok ? answer.text() : null)).catch(() => null)
  if (text === null) return false
  ${pageNames.hear}(text)
  return true
}`

/** A page may be anyone's, so whatever our own page script would not write is ignored. */
function parseMessage(text: string): MessageFromPage | null {
  try {
    const [kind, id, channel, args] = cloneText.read(text) as MessageFromPage
    const isOurs =
      ['send', 'invoke', 'sync', 'shell'].includes(kind) &&
      Number.isSafeInteger(id) &&
      typeof channel === 'string' &&
      Array.isArray(args)
    return isOurs ? [kind, id, channel, args] : null
  } catch {
    return null
  }
}
