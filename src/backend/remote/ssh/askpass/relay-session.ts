import { randomUUID } from 'node:crypto'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type Socket } from 'node:net'
import { once } from 'node:events'
import { join } from 'node:path'
import {
  askpassSessionFile,
  askpassSessionVariable,
  maxAskpassMessageBytes,
  parseAskpassRequest,
  type AskpassReply,
  type AskpassRequest,
  type AskpassSessionAddress,
} from '#common/remote/askpass-wire.ts'
import { findAskpassFolder } from './askpass-folder.ts'

/**
 * An answer for ssh. Undefined declines the question. An abort ends the attempt and stops the client, which would
 * otherwise send an empty answer to the server; `failed` is set when it was unclear whose password was asked for.
 */
export type AskpassAnswer = string | undefined | { abort: true; failed?: true }

/** Answers one question. `signal` fires when the client no longer waits for the answer. */
export type AnswerPrompt = (request: AskpassRequest, signal: AbortSignal) => Promise<AskpassAnswer>

export interface RelaySession {
  /** The environment for ssh clients whose questions come here. */
  env: Readonly<Record<string, string>>
  close(): Promise<void>
}

/** Opens a socket for questions of ssh clients. Nothing where ssh has no way to ask us. */
export async function openRelaySession(answer: AnswerPrompt): Promise<RelaySession | undefined> {
  const folder = await findAskpassFolder()
  if (!folder) return undefined
  const dir = await mkdtemp(join(folder.dir, 's'))
  const token = randomUUID()
  const clients = new Set<Socket>()

  const server = createServer((socket) => {
    clients.add(socket)
    const gone = new AbortController()
    socket.on('error', () => {})
    socket.on('close', () => {
      clients.delete(socket)
      gone.abort()
    })
    readLine(socket)
      .then(async (line) => {
        const request = parseAskpassRequest(line)
        if (request?.token === token) socket.end(JSON.stringify(replyOf(await answer(request, gone.signal))))
        else socket.destroy()
      })
      .catch((err: unknown) => {
        console.error('[ssh:askpass] a question of ssh could not be answered:', err)
        socket.destroy()
      })
  })
  const address: AskpassSessionAddress = { address: join(dir, 'socket'), token }
  server.listen(address.address)
  await once(server, 'listening')
  await writeFile(join(dir, askpassSessionFile), JSON.stringify(address), { mode: 0o600 })

  return {
    env: { ...folder.env, [askpassSessionVariable]: dir },
    async close() {
      for (const socket of clients) socket.destroy()
      server.close()
      await rm(dir, { recursive: true, force: true })
    },
  }
}

function replyOf(answer: AskpassAnswer): AskpassReply {
  if (typeof answer === 'string') return { text: answer }
  return { stop: answer !== undefined }
}

function readLine(socket: Socket): Promise<Uint8Array> {
  const chunks: Buffer[] = []
  let length = 0
  return new Promise((resolve) => {
    socket.on('data', (chunk: Buffer) => {
      chunks.push(chunk)
      length += chunk.length
      if (chunk.includes('\n')) resolve(Buffer.concat(chunks))
      else if (length > maxAskpassMessageBytes) socket.destroy()
    })
  })
}
