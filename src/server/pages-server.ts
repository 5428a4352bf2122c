import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { servePageFile } from './page-files.ts'

/** Serves the built pages on this machine to whoever brings the sign-in code, which works once. */
export interface PagesServer {
  /** Holds the sign-in code: print it for the person, never log it. */
  signInAddress: string
  close(): Promise<void>
}

export interface PagesServerOptions {
  folder: string
  /** 0 takes any free port. */
  port: number
  onRequest?: () => void
}

export async function startPagesServer({ folder, port, onRequest }: PagesServerOptions): Promise<PagesServer> {
  let signInCode: string | null = randomBytes(24).toString('base64url')
  const session = randomBytes(24).toString('base64url')
  let cookieName = ''

  const server = createServer((request, response) => {
    onRequest?.()
    response.setHeader('Referrer-Policy', 'no-referrer')
    response.setHeader('X-Content-Type-Options', 'nosniff')
    const address = URL.parse(request.url ?? '/', 'http://localhost')
    if (!address) {
      response.writeHead(400).end()
      return
    }
    const code = address.searchParams.get('bootstrap')
    if (code && signInCode && isSame(code, signInCode)) {
      signInCode = null
      response.setHeader('Set-Cookie', `${cookieName}=${session}; HttpOnly; SameSite=Strict; Path=/`)
      response.writeHead(303, { Location: '/', 'Cache-Control': 'no-store' }).end()
    } else if (isSame(readCookie(request, cookieName), session)) {
      servePageFile(folder, address.pathname, response).catch(() => response.destroy())
    } else {
      response.writeHead(401, { 'Content-Type': 'text/plain; charset=utf-8', 'Cache-Control': 'no-store' })
      response.end('Sign in with the address that Orvane printed when it started. It works once.\n')
    }
  })

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  const { port: boundPort } = server.address() as AddressInfo
  // Cookies ignore the port: with one name, two servers on this machine would sign each other's browsers out.
  cookieName = `orvane-${boundPort}`

  return {
    signInAddress: `http://127.0.0.1:${boundPort}/?bootstrap=${signInCode}`,
    close() {
      const closed = new Promise<void>((resolve) => server.close(() => resolve()))
      server.closeAllConnections()
      return closed
    },
  }
}

function readCookie(request: IncomingMessage, name: string): string {
  const pairs = (request.headers.cookie ?? '').split(/; */)
  return pairs.find((pair) => pair.startsWith(`${name}=`))?.slice(name.length + 1) ?? ''
}

/** Compares digests, so that neither length nor time tells how much of a guess was right. */
function isSame(given: string, expected: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(given), digest(expected))
}
