import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'

/** A prompt with this word is answered by a call of the agent's own tool that writes a file. */
export const writeWord = 'WRITE!'
/** While the conversation's last prompt has this word, every request is refused. */
export const refuseWord = 'REFUSE!'
export const refusal = 'The scripted model refuses.'
/** While the last prompt has this word, no request is ever answered. */
export const endlessWord = 'ENDLESS!'
/** A prompt with this word is answered by a call of the workspace tool `task_get`. */
export const taskWord = 'TASK!'
/** Orvane's own calls to the inbox are answered by a call of `inbox_read`. */
const wakeWords = ['unread in your Orvane inbox', 'reports new inbox items']
/** A prompt with this word is answered by a command that runs on in the background. */
export const backgroundWord = 'BACKGROUND!'
/** A prompt with this word is answered by a call of the agent's own tool that starts another agent. */
export const helperWord = 'HELPER!'
/** A prompt with this word is answered only after a while. */
export const slowWord = 'SLOW!'
const slowMs = 4000
export const writtenText = 'hello from the agent\n'
export const closingSentence = 'All done: the file is written.'

export interface ModelTurn {
  body: JsonRecord
  /** Another one for each request. */
  id: string
  /** The file to write now; without it, the closing sentence is due. */
  write: string | undefined
}

/** Answers one request in the wire format of one kind of model service. */
export type Dialect = (turn: ModelTurn, response: ServerResponse) => void

export interface ScriptedModel extends AsyncDisposable {
  address: string
  requests: { path: string; headers: IncomingHttpHeaders; body: JsonRecord }[]
}

/**
 * A model service on loopback. It answers by content, never by count: agents also ask for titles. `file` is the one to write,
 * or finds it for a request.
 */
export async function startModel(
  file: string | ((body: JsonRecord) => string),
  dialects: Record<string, Dialect>,
): Promise<ScriptedModel> {
  const requests: ScriptedModel['requests'] = []
  const server = createServer((request, response) => {
    void text(request).then(
      async (sent) => {
        const body = recordOf(parseJson(sent)) ?? {}
        const path = request.url!.split('?')[0]!
        const id = String(requests.push({ path, headers: request.headers, body }))
        const dialect = dialects[path]
        if (isLastWord(endlessWord, body)) return
        if (asksFor(slowWord, body)) await delay(slowMs)
        if (isLastWord(refuseWord, body)) {
          const error = { type: 'invalid_request_error', message: refusal }
          response
            .writeHead(400, { 'content-type': 'application/json' })
            .write(JSON.stringify({ type: 'error', error }))
        } else if (dialect) {
          const written = typeof file === 'string' ? file : file(body)
          dialect({ body, id, write: asksFor(writeWord, body) ? written : undefined }, response)
        } else response.writeHead(404).write('{}')
        response.end()
      },
      () => response.destroy(),
    )
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections()
      await server[Symbol.asyncDispose]()
    },
  }
}

/** Programs join a prompt that got no answer with the next one, so the words are looked for in their order. */
function isLastWord(word: string, { messages, input, message, nodes }: JsonRecord): boolean {
  const history = JSON.stringify(messages ?? input ?? [message, nodes])
  return history.lastIndexOf(word) > history.lastIndexOf(' question')
}

export function asksFor(word: string, { messages, input, tools }: JsonRecord): boolean {
  const entries = [messages ?? input ?? []].flat()
  const history = entries.map((entry) => JSON.stringify(entry))
  // What a tool answers may quote the prompt.
  const withoutResults = (_key: string, value: unknown) => (recordOf(value)?.type === 'tool_result' ? null : value)
  const prompts = entries.map((entry) => JSON.stringify(entry, withoutResults))
  const asked = prompts.findLastIndex((entry) => entry.includes('"role":"user"') && entry.includes(word))
  const isAnswer = (entry: string) => /"role":"(tool|assistant)"|"type":"tool_result"|_call_output"/.test(entry)
  return Array.isArray(tools) && tools.length > 0 && asked >= 0 && !history.slice(asked + 1).some(isAnswer)
}

/** Begins a stream of server-sent events, and answers what sends one. */
export function streamEvents(response: ServerResponse): (type: string, data?: object) => void {
  response.setHeader('content-type', 'text/event-stream')
  return (type, data) => void response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`)
}

/** `/v1/messages` */
export const messagesDialect: Dialect = ({ body, id, write }, response) => {
  const usage = { input_tokens: 10, output_tokens: 1, cache_read_input_tokens: 100 }
  const message = { id: `msg_${id}`, type: 'message', role: 'assistant', model: body.model, content: [], usage }
  if (!body.stream) {
    const content = [{ type: 'text', text: closingSentence }]
    response.setHeader('content-type', 'application/json')
    return void response.write(JSON.stringify({ ...message, content, stop_reason: 'end_turn' }))
  }
  const tool = write
    ? { name: 'Write', input: { file_path: write, content: writtenText } }
    : asksFor(backgroundWord, body)
      ? { name: 'Bash', input: { command: 'sleep 240', run_in_background: true } }
      : wakeWords.some((words) => asksFor(words, body))
        ? { name: 'mcp__orvane__inbox_read', input: {} }
        : asksFor(taskWord, body) && { name: 'mcp__orvane__task_get', input: {} }
  const [block, delta] = tool
    ? [
        { type: 'tool_use', id: `toolu_${id}`, name: tool.name, input: {} },
        { type: 'input_json_delta', partial_json: JSON.stringify(tool.input) },
      ]
    : [
        { type: 'text', text: '' },
        { type: 'text_delta', text: closingSentence },
      ]
  const send = streamEvents(response)
  send('message_start', { message })
  send('content_block_start', { index: 0, content_block: block })
  send('content_block_delta', { index: 0, delta })
  send('content_block_stop', { index: 0 })
  send('message_delta', { delta: { stop_reason: tool ? 'tool_use' : 'end_turn' }, usage: { output_tokens: 5 } })
  send('message_stop')
}
