/**
 * Speaks the Agent Client Protocol for Claude Code: the public bridge, and a few requests of our own in front of it.
 *
 *   --cli ARGUMENTS         runs the program itself, which is how the bridge's sign-in methods start it
 *   --fork ID RECORD TITLE  copies a conversation up to a record, and prints the copy's id
 */
import { createInterface } from 'node:readline'
import { PassThrough } from 'node:stream'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'
import { ownRequests, type BridgeSession } from './own-requests.ts'

const [option, ...values] = process.argv.slice(2)

if (option === '--fork') {
  const { forkSession } = await import('@anthropic-ai/claude-agent-sdk')
  const [conversationId, upToMessageId, title] = values
  console.log((await forkSession(conversationId!, { upToMessageId, title })).sessionId)
} else if (process.argv.includes('--cli')) {
  await import('@agentclientprotocol/claude-agent-acp/dist/index.js')
} else {
  await serve()
}

async function serve(): Promise<void> {
  // The bridge reads `process.stdin` and takes no other stream.
  const input = process.stdin
  const passedOn = new PassThrough()
  Object.defineProperty(process, 'stdin', { value: passedOn })
  // The standard output belongs to the protocol.
  console.log = console.info = console.debug = console.error
  process.on('unhandledRejection', (reason) => console.error('Unhandled rejection:', reason))

  const { applyManagedPolicyEnv } = await import('@agentclientprotocol/claude-agent-acp/dist/managed-policy.js')
  await applyManagedPolicyEnv()
  const { runAcp } = await import('@agentclientprotocol/claude-agent-acp')
  const { agent } = runAcp()
  agent.sessions = endWithLostSession(agent.sessions)

  const end = () => void agent.dispose().finally(() => process.exit(0))
  process.on('SIGTERM', end).on('SIGINT', end)
  createInterface({ input, crlfDelay: Infinity })
    .on('close', end)
    .on('line', (line) => {
      if (!answerOwnRequest(line, agent.sessions)) passedOn.write(`${line}\n`)
    })
}

/**
 * When the program dies, the public bridge forgets the conversation, lives on and refuses every later prompt. Without a
 * bridge, Orvane sees that the agent is gone, keeps what waits for it, and takes the conversation up again.
 */
function endWithLostSession(sessions: Record<string, BridgeSession>): Record<string, BridgeSession> {
  return new Proxy(sessions, {
    deleteProperty(held, id) {
      const isClosed = held[String(id)]?.tornDown
      if (!isClosed) process.exit(1)
      return Reflect.deleteProperty(held, id)
    },
  })
}

function answerOwnRequest(line: string, sessions: Record<string, BridgeSession>): boolean {
  // A prompt may hold megabytes of images, and is parsed by the bridge anyway.
  const { id, method, params } = (/"_(orvane|session)\//.test(line) && recordOf(parseJson(line))) || {}
  const handle = ownRequests.get(textOf(method) ?? '')
  if (!handle || id === undefined) return false
  const reply = (answer: object) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...answer })}\n`)
  const { sessionId, toolCallId, asyncTaskId, models } = recordOf(params) ?? {}
  const session = sessions[textOf(sessionId) ?? '']
  if (session) {
    handle(session, {
      toolCallId: textOf(toolCallId) ?? '',
      asyncTaskId: textOf(asyncTaskId) ?? '',
      models: Array.isArray(models) ? models.map(String) : [],
    }).then(
      (result) => reply({ result }),
      (err: Error) => reply({ error: { code: rpcCodes.internalError, message: err.message } }),
    )
  } else {
    reply({ error: { code: rpcCodes.invalidParams, message: 'Session not found' } })
  }
  return true
}
