import type { IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { createInterface } from 'node:readline'
import { isRecord, parseJson, recordOf, textOf } from '#common/json/read.ts'

// An import would load the WebSocket client with it, which takes more memory than this whole program.
const { request } = process.getBuiltinModule('node:http')

export interface McpServer {
  /** Completes when the server has taken the message and said all that it answers. */
  send(message: string, isGreeting: boolean): Promise<void>
  /** Completes when the server ends its stream. False when it has none. */
  listen(): Promise<boolean>
  leave(): Promise<unknown>
}

interface Options {
  url: string
  headers: Record<string, string>
  /** Gets each message of the server as one line. */
  onMessage: (message: string) => void
}

/** Node's `fetch` gives up after five minutes, but a tool may wait for a person's approval as long as that takes. */
export function connectMcpServer({ url, headers, onMessage }: Options): McpServer {
  let session: Record<string, string> = {}

  function call(method: string, accept: string, body = ''): Promise<IncomingMessage> {
    return new Promise((resolve, reject) => {
      const type = body && { 'content-type': 'application/json' }
      const options = { method, headers: { ...headers, ...session, accept, ...type } }
      request(url, options, resolve).on('error', reject).end(body)
    })
  }

  async function hear(answer: IncomingMessage, take = onMessage): Promise<void> {
    if (answer.headers['content-type']?.startsWith('text/event-stream')) {
      for await (const message of readEvents(answer)) take(message)
      return
    }
    const body = await text(answer)
    const message = parseJson(body)
    // A refusal may come as a message of its own, with the id of the request.
    const isAnswer = isRecord(message) && (answer.statusCode === 200 || (message.id ?? null) !== null)
    if (isAnswer) take(JSON.stringify(message))
    else if (answer.statusCode !== 202) throw new Error(`status ${answer.statusCode}: ${body.slice(0, 200)}`)
  }

  return {
    async send(message, isGreeting) {
      const answer = await call('POST', 'application/json, text/event-stream', message)
      if (!isGreeting) return hear(answer)
      await hear(answer, (greeting) => {
        const id = textOf(answer.headers['mcp-session-id'])
        const version = textOf(recordOf(recordOf(parseJson(greeting))?.result)?.protocolVersion)
        session = { ...(id && { 'mcp-session-id': id }), ...(version && { 'mcp-protocol-version': version }) }
        onMessage(greeting)
      })
    },
    async listen() {
      const answer = await call('GET', 'text/event-stream')
      const isStream = answer.statusCode === 200
      if (isStream) await hear(answer)
      else answer.resume()
      return isStream
    },
    leave: () => (session['mcp-session-id'] ? call('DELETE', '*/*') : Promise.resolve()),
  }
}

/** The data of each event, on one line. */
async function* readEvents(stream: IncomingMessage): AsyncGenerator<string> {
  let data: string[] = []
  for await (const line of createInterface({ input: stream })) {
    if (line.startsWith('data:')) data.push(line.slice(5).trimStart())
    else if (line === '' && data.length > 0) {
      yield data.join('')
      data = []
    }
  }
}
