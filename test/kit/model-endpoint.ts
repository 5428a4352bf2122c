import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'

export interface WireMessage {
  role: string
  content: string | null
  reasoning_content?: unknown
  tool_calls?: {
    id: string
    function: { name: string; arguments: string }
    thought_signature?: unknown
    extra_content?: { google?: { thought_signature?: unknown } }
  }[]
  tool_call_id?: string
}

export interface ModelCall {
  headers: Record<string, string | string[] | undefined>
  model: string
  messages: WireMessage[]
  tools: { function: { name: string; parameters: object } }[]
}

/** A text, tool calls, a refusal with its status, or no answer at all. */
export type ModelAnswer =
  | string
  | { toolCalls: { name: string; arguments: object | string }[]; text?: string }
  | { status: number; body?: unknown }
  | { hang: true }

/**
 * A language model on loopback that answers as the script says. Give its `address` to the setting `agents.modelEndpoint`. It
 * refuses what real endpoints refuse: a history whose tool results and tool calls don't match, and an empty message.
 */
export async function startModelEndpoint(answer: (call: ModelCall, at: number) => ModelAnswer | Promise<ModelAnswer>) {
  const calls: ModelCall[] = []
  let callIds = 0

  const server = createServer(async (request, response) => {
    const send = (status: number, body: unknown) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
    if (request.method !== 'POST' || request.url !== '/v1/chat/completions') return void send(404, {})
    const { model, messages, tools = [] } = (await json(request)) as Omit<ModelCall, 'tools'> & Partial<ModelCall>
    const fault = model ? findHistoryFault(messages) : 'no model'
    if (fault) return void send(400, { error: { message: fault, code: 'invalid_request' } })
    const call = { headers: request.headers, model, messages, tools }
    calls.push(call)
    const given = await answer(call, calls.length - 1)
    if (typeof given === 'object' && 'hang' in given) return
    if (typeof given === 'object' && 'status' in given) return void send(given.status, given.body ?? {})
    const { text, toolCalls = [] } = typeof given === 'string' ? { text: given } : given
    const wireCalls = toolCalls.map(({ name, arguments: args }) => {
      const id = `call_${++callIds}`
      const written = typeof args === 'string' ? args : JSON.stringify(args)
      const signed = { thought_signature: `thought of ${id}` }
      return {
        id,
        type: 'function',
        function: { name, arguments: written },
        ...signed,
        extra_content: { google: signed },
      }
    })
    const withCalls = wireCalls.length > 0 && { reasoning_content: `before ${wireCalls[0]!.id}`, tool_calls: wireCalls }
    const message = { role: 'assistant', content: text ?? null, ...withCalls }
    send(200, { choices: [{ message }], usage: { prompt_tokens: 10, completion_tokens: 5 } })
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    calls,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

export function findHistoryFault(messages: readonly WireMessage[]): string | undefined {
  let open = new Map<string, unknown>()
  for (const [at, message] of messages.entries()) {
    const { role, content, reasoning_content: reasoning, tool_calls: toolCalls = [], tool_call_id: answered } = message
    if (role === 'system' && at > 0) return `message ${at}: a system message must come first`
    if (role === 'tool') {
      if (!open.delete(answered ?? '')) return `message ${at}: a tool result without its call`
      continue
    }
    if (open.size > 0) return `message ${at}: a tool call without its result`
    if (!content && toolCalls.length === 0) return `message ${at} is empty`
    if (role !== 'assistant') continue
    // Each provider has a member of its own for it.
    for (const { id, thought_signature: own, extra_content: extra } of toolCalls)
      if ([own, extra?.google?.thought_signature].some((thought) => thought !== `thought of ${id}`))
        return `message ${at}: a call without its thought`
    if (toolCalls[0] && reasoning !== `before ${toolCalls[0].id}`) return `message ${at}: calls without their reasoning`
    open = new Map(toolCalls.map((call) => [call.id, call]))
  }
  if (open.size > 0) return 'a tool call without its result'
  return ['user', 'tool'].includes(messages.at(-1)?.role ?? '') ? undefined : 'nothing is asked'
}
