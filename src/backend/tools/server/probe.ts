/*
 * Opens an MCP session on a transport with two requests, `initialize` and then the initialized
 * notification, and throws as soon as one isn't answered as expected. The second request carries
 * the session id that the transport holds after the first, so their order is fixed.
 */
import { isRecord, parseJson } from '#common/json/read.ts'

export interface ProbedTransport {
  sessionId?: string | undefined
  handleRequest(request: Request, options: { parsedBody: unknown }): Promise<Response>
}

const shownAnswerLength = 200

/**
 * Makes the handshake in the agent's place, without a network, so that a new transport takes up a session that the
 * agent began with an earlier back end.
 */
export async function probeMcpServer(transport: ProbedTransport, protocolVersion: string): Promise<void> {
  const post = (message: object, headers: Record<string, string> = {}) =>
    transport.handleRequest(
      new Request('http://127.0.0.1/mcp', {
        method: 'POST',
        headers: { 'content-type': 'application/json', accept: 'application/json, text/event-stream', ...headers },
      }),
      { parsedBody: { jsonrpc: '2.0', ...message } },
    )

  const params = { protocolVersion, capabilities: {}, clientInfo: { name: 'orvane-probe', version: '0' } }
  const greeted = await post({ id: 0, method: 'initialize', params })
  const text = await greeted.text()
  const answer = parseJson(/^data: (.*)$/m.exec(text)?.[1] ?? '')
  // A JSON-RPC error can come with status 200, so the body has to hold a `result` as well.
  if (!greeted.ok || !isRecord(answer) || !('result' in answer)) {
    throw new Error(`initialize answered ${greeted.status}: ${text.slice(0, shownAnswerLength)}`)
  }

  const notified = await post(
    { method: 'notifications/initialized' },
    { 'mcp-session-id': transport.sessionId ?? '', 'mcp-protocol-version': protocolVersion },
  )
  // Nothing reads this body, so it is cancelled to let go of its stream.
  await notified.body?.cancel()
  if (notified.status !== 202) throw new Error(`initialized notification answered ${notified.status}`)
}
