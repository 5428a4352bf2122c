/**
 * Lets an agent that speaks MCP over standard input and output use an MCP server that is reached over HTTP.
 * MCP_URL and MCP_TOKEN tell where and as whom, ORVANE_MCP_REVISION tells the server which tools were handed out.
 */
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'
import { connectMcpServer } from './http-client.ts'

/** Before a stream of the server that ended is opened again. */
const reopenMs = 1000

const { MCP_URL: url, MCP_TOKEN: token, ORVANE_MCP_REVISION: revision } = process.env
if (!url || !token) {
  console.error('MCP_URL and MCP_TOKEN are missing: Orvane starts this program with them.')
  process.exit(2)
}

const say = (message: string) => void process.stdout.write(`${message}\n`)
const server = connectMcpServer({
  url,
  headers: { authorization: `Bearer ${token}`, ...(revision && { 'x-orvane-mcp-revision': revision }) },
  onMessage: say,
})
const underway = new Set<Promise<void>>()
void talk()

// A function, since a program that loads this file as a script can't wait for it.
async function talk(): Promise<void> {
  for await (const line of createInterface({ input: process.stdin })) {
    const message = parseJson(line)
    if (!isRecord(message)) continue
    const answered = ask(message, line).finally(() => underway.delete(answered))
    underway.add(answered)
    // The server must have taken in the greeting, and each notification, before it gets what follows them.
    if (message.method === 'initialize' || message.id === undefined) await answered
    if (message.method === 'notifications/initialized') void listen()
  }
  await Promise.all(underway)
  await server.leave().catch(() => {})
  process.exit()
}

/** An agent waits for as long as it takes, so every request gets an answer. */
async function ask({ id, method }: JsonRecord, line: string): Promise<void> {
  try {
    await server.send(line, method === 'initialize')
  } catch (err) {
    console.error(err)
    if (id === undefined || method === undefined) return
    const message = `Orvane could not be reached: ${(err as Error).message}`
    say(JSON.stringify({ jsonrpc: '2.0', id, error: { code: -32_000, message } }))
  }
}

/** Passes on what the server says unasked. */
async function listen(): Promise<void> {
  while (await server.listen().catch(() => true)) await sleep(reopenMs)
}
