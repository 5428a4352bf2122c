import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export type Json = Record<string, unknown>

/** Holds the copy of the relay in a folder, and beside it the file that tells where the back end listens. */
export const hooksFolder = join(dirname(fileURLToPath(import.meta.url)), '..')

const answerTimeoutMs = 10_000

export function parseObject(text: string): Json | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null ? (value as Json) : undefined
  } catch {
    return undefined
  }
}

export function readObject(path: string): Json | undefined {
  try {
    return parseObject(readFileSync(path, 'utf8'))
  } catch {
    return undefined
  }
}

export function replaceObject(path: string, value: Json): void {
  const partial = `${path}.${process.pid}.tmp`
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  writeFileSync(partial, JSON.stringify(value), { mode: 0o600 })
  renameSync(partial, path)
}

/** The session and run that this process descends from. */
export const readOrigin = () => ({
  originId: process.env.ORVANE_HOOK_ORIGIN,
  clientRunId: process.env.ORVANE_HOOK_RUN,
})

export interface Reply {
  /** 0 when nobody answered. */
  status: number
  head: string
  /** Undefined when there was none, or the connection broke before it was whole. */
  body?: Json
}

/** An HTTP client takes longer to load than all else that a hook does. Version 1.0 keeps the answer in one piece. */
export function post(port: number, path: string, value: Json, { token = '', keepsAlive = true } = {}): Promise<Reply> {
  const { promise, resolve } = Promise.withResolvers<Reply>()
  const content = JSON.stringify(value)
  const socket = connect(port, '127.0.0.1').setEncoding('utf8').setTimeout(answerTimeoutMs)
  if (!keepsAlive) socket.unref()
  let received = ''
  socket.write(
    `POST ${path} HTTP/1.0\r\nAuthorization: Bearer ${token}\r\nContent-Length: ${Buffer.byteLength(content)}\r\n\r\n${content}`,
  )
  socket.on('data', (text: string) => {
    // What is held sends its head at once, and its body when the person has decided.
    socket.setTimeout(0)
    received += text
  })
  socket.on('timeout', () => socket.destroy())
  socket.on('error', () => {})
  socket.on('close', () => {
    const headEnd = received.indexOf('\r\n\r\n')
    if (headEnd === -1) return resolve({ status: 0, head: '' })
    const head = received.slice(0, headEnd)
    resolve({ status: Number(head.split(' ')[1]), head, body: parseObject(received.slice(headEnd + 4)) })
  })
  return promise
}

/**
 * Posts to the back end that runs now: its port and token change with every start. Somebody else may have taken the port
 * of one that was killed, so only an answer with the back end's proof counts.
 */
export async function exchange(path: string, value: Json, keepsAlive = true): Promise<Reply> {
  const { port, token, proof } = readObject(join(hooksFolder, 'endpoint.json')) ?? {}
  if (typeof port !== 'number' || typeof token !== 'string') return { status: 0, head: '' }
  const reply = await post(port, path, value, { token, keepsAlive })
  return reply.head.includes(`x-orvane-proof: ${String(proof)}`) ? reply : { status: 0, head: '' }
}

const retryAfterMs = 500
const longestWaitMs = 24 * 60 * 60_000

/** Asks until there is an answer, across restarts of the back end. Undefined when the agent has gone meanwhile. */
export async function awaitAnswer(path: string, value: Json, keepsAlive = true): Promise<Json | undefined> {
  const [parent, deadline] = [process.ppid, Date.now() + longestWaitMs]
  while (process.ppid === parent && Date.now() < deadline) {
    const { status, body } = await exchange(path, value, keepsAlive)
    if (body || ![0, 200, 503].includes(status)) return body
    await new Promise((resolve) => setTimeout(resolve, retryAfterMs)[keepsAlive ? 'ref' : 'unref']())
  }
  return undefined
}
