import { Readable, Writable } from 'node:stream'
import { client, methods, ndJsonStream, type AnyMessage, type Stream } from '@agentclientprotocol/sdk/unstable'
import { createAcpClient, type AcpClient } from './acp-client.ts'
import { serveAgentRequest, takeAgentNotification, type AcpClientHandlers } from './client-handlers.ts'

/** The pipes of an agent that runs as a child; a child process fits as it is. */
export interface AgentPipes {
  stdin: Writable
  stdout: Readable
}

/** Speaks to an agent over its own standard input and output. */
export function connectAcpAgent(handlers: AcpClientHandlers, { stdin, stdout }: AgentPipes): AcpClient {
  const bytes = ndJsonStream(Writable.toWeb(stdin), Readable.toWeb(stdout) as ReadableStream<Uint8Array>)
  const connection = client({ name: 'orvane' })
    .onRequest('*', ({ method, params }) => serveAgentRequest(handlers, method, params))
    .onNotification('*', ({ method, params }) => takeAgentNotification(handlers, originalMethod(method), params))
    .connect(withOwnUpdates(bytes))
  const { agent, signal, closed } = connection
  return createAcpClient({
    request: (method, params, options) => agent.request(method, params, options),
    notify: (method, params) => agent.notify(method, params),
    signal,
    closed,
  })
}

const updateMethod = methods.client.session.update
const ownUpdateMethod = `orvane/${updateMethod}`

/**
 * Passes session updates by the protocol's library, which drops kinds that it doesn't know and validates each. Under
 * another name the updates pass untouched, and still in order with the answers around them.
 */
function withOwnUpdates({ readable, writable }: Stream): Stream {
  const rename = new TransformStream<AnyMessage, AnyMessage>({
    transform(message, controller) {
      const isUpdate = 'method' in message && message.method === updateMethod && !('id' in message)
      controller.enqueue(isUpdate ? { ...message, method: ownUpdateMethod } : message)
    },
  })
  return { writable, readable: readable.pipeThrough(rename) }
}

const originalMethod = (method: string) => (method === ownUpdateMethod ? updateMethod : method)
