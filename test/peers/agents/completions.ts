/*
 * Answers a chat completions request with a call to write a file, a call to start a helper, or a
 * closing sentence, as one JSON body or as an event stream. Both calls are shaped after the tools
 * that the request offers, so one dialect serves agents whose tools differ.
 */
import { recordOf, recordsOf } from '#common/json/read.ts'
import { asksFor, closingSentence, helperWord, writeWord, writtenText, type Dialect } from './model.ts'

/** The call of whichever tool the agent has for writing a file. */
function writingCall(tools: unknown, file: string) {
  // Missing or odd tools are meant to end in the `create` call below, which is also used when no
  // tool is named `write`.
  const offered = recordsOf(tools).map((tool) => recordOf(tool.function))
  const write = offered.find((tool) => tool?.name === 'write')
  if (!write) return { name: 'create', arguments: JSON.stringify({ path: file, file_text: writtenText }) }
  const takes = recordOf(recordOf(write.parameters)?.properties) ?? {}
  // The first name that the schema knows wins: properties with `file_path` give that key, and a
  // tool without a schema gets `path`.
  const pathName = ['filePath', 'file_path'].find((name) => name in takes) ?? 'path'
  return { name: 'write', arguments: JSON.stringify({ [pathName]: file, content: writtenText }) }
}

/** A call that starts a helper, as Copilot takes it, or OpenCode, whose helper writes the file. */
function helperCall(tools: unknown) {
  const isOpenCode = JSON.stringify(tools).includes('subagent_type')
  const given = isOpenCode
    ? { description: 'Help', prompt: writeWord, subagent_type: 'general' }
    : { name: 'helper', description: 'Help', prompt: 'Help', agent_type: 'task', mode: 'sync' }
  return { name: 'task', arguments: JSON.stringify(given) }
}

/** `/v1/chat/completions` */
export const completionsDialect: Dialect = ({ body, id, write }, response) => {
  // Writing comes before the helper. If neither applies, `called` is falsy and the message carries
  // the closing sentence.
  const called = write ? writingCall(body.tools, write) : asksFor(helperWord, body) && helperCall(body.tools)
  const call = called && { index: 0, id: `call_${id}`, type: 'function', function: called }
  const message = { role: 'assistant', ...(call ? { tool_calls: [call] } : { content: closingSentence }) }
  const end = { index: 0, finish_reason: call ? 'tool_calls' : 'stop' }
  const head = { id: `completion_${id}`, created: 1, model: body.model }
  const usage = { prompt_tokens: 10, completion_tokens: 5, total_tokens: 15 }
  if (!body.stream) {
    response.setHeader('content-type', 'application/json')
    const choices = [{ ...end, message }]
    return void response.write(JSON.stringify({ ...head, object: 'chat.completion', choices, usage }))
  }
  response.setHeader('content-type', 'text/event-stream')
  const send = (part: object) =>
    response.write(`data: ${JSON.stringify({ ...head, object: 'chat.completion.chunk', ...part })}\n\n`)
  // The whole message travels in one delta with a null finish reason; the next chunk is empty and
  // brings the reason and the usage.
  send({ choices: [{ index: 0, delta: message, finish_reason: null }] })
  send({ choices: [{ ...end, delta: {} }], usage })
  response.write('data: [DONE]\n\n')
}
