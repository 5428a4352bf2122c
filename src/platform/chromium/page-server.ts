import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { localOrigin, servedOrigin } from '../shell.ts'

/** Answers one request for a local page or one of its files. */
export type ServePage = (pathname: string, response: ServerResponse) => Promise<void>

/** The fixed origins of our pages, answered on whatever port of this machine was free. */
export interface PageServer {
  /** Answers the port. */
  listen(): Promise<number>
  serve(name: string, handler: (request: Request) => Response | Promise<Response>): () => void
  /** Lets a new window go on to its first page. */
  sendOn: (doorAddress: string, url: string) => void
  holdText: HoldText
  close(): void
}

/** Keeps a text for the local page that learns the path, until it has been asked for or disposed of. */
export type HoldText = (text: string) => { path: string } & Disposable

/** Where new windows ask for their first page. They get no answer before everything is ready for it. */
const doorPath = '/.orvane/door'
const textPath = '/.orvane/text/'
let lastDoor = 0

/** Wayland knows windows by the path that they open with (`waylandId`). */
export const nextDoor = () => `${localOrigin}${doorPath}?${++lastDoor}`

export function createPageServer(servePage: ServePage): PageServer {
  const served = new Map<string, (request: Request) => Response | Promise<Response>>()
  const doors = new Map<string, PromiseWithResolvers<string>>()
  const texts = new Map<string, string>()
  const findDoor = (address: string) => doors.getOrInsertComputed(address, () => Promise.withResolvers<string>())

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    // A browser that was not started by us names the port too, whatever page sent it here.
    const origin = `http://${request.headers.host}`
    const address = URL.parse(request.url ?? '/', origin)
    const handler = served.get(origin)
    response.setHeader('X-Content-Type-Options', 'nosniff')
    if (!address || (origin !== localOrigin && !handler)) {
      response.writeHead(421).end()
    } else if (handler) {
      await relay(await handler(toRequest(request, address)), response)
    } else if (address.pathname === doorPath) {
      const url = await findDoor(address.href).promise
      doors.delete(address.href)
      response.writeHead(302, { Location: url }).end()
    } else if (address.pathname.startsWith(textPath)) {
      const text = texts.get(address.pathname)
      texts.delete(address.pathname)
      response.setHeader('Cache-Control', 'no-store')
      if (text === undefined) response.writeHead(404).end()
      else response.writeHead(200, { 'Content-Type': 'text/plain; charset=utf-8' }).end(text)
    } else {
      await servePage(address.pathname, response)
    }
  }

  const server = createServer((request, response) => {
    answer(request, response).catch(() => {
      if (response.headersSent) response.destroy()
      else response.writeHead(500).end()
    })
  })
  let listening: Promise<number> | undefined

  return {
    listen() {
      listening ??= new Promise((resolve, reject) => {
        server.once('error', reject)
        server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
      })
      return listening
    },
    serve(name, handler) {
      const origin = servedOrigin(name)
      served.set(origin, handler)
      return () => {
        if (served.get(origin) === handler) served.delete(origin)
      }
    },
    sendOn: (doorAddress, url) => findDoor(doorAddress).resolve(url),
    holdText(text) {
      // Other programs on this machine reach the server too, and cannot guess the path.
      const path = textPath + randomUUID()
      texts.set(path, text)
      return { path, [Symbol.dispose]: () => void texts.delete(path) }
    },
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

function toRequest(request: IncomingMessage, address: URL): Request {
  const hasBody = !['GET', 'HEAD'].includes(request.method ?? 'GET')
  return new Request(address, {
    method: request.method ?? 'GET',
    headers: Object.entries(request.headersDistinct).flatMap(([name, values = []]) =>
      values.map((value): [string, string] => [name, value]),
    ),
    ...(hasBody && { body: Readable.toWeb(request) as ReadableStream, duplex: 'half' }),
  })
}

async function relay(answer: Response, response: ServerResponse): Promise<void> {
  response.writeHead(answer.status, [...answer.headers].flat())
  if (answer.body) await pipeline(Readable.fromWeb(answer.body as never), response)
  else response.end()
}
