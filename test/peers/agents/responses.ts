/*
 * Answers a turn with one output item, either a shell command that writes the file or the closing
 * sentence, and streams it as events from created to completed.
 */
import { closingSentence, streamEvents, writtenText, type Dialect } from './model.ts'

export const reportedUsedPercent = 42

/** `/v1/responses`. The file is written by a patch, and every answer tells how much of the plan is used. */
export const responsesDialect: Dialect = ({ id, write }, response) => {
  // The text ends in a line break, so the one plus sign covers all of it and `*** End Patch`
  // begins its own line.
  const cmd = `apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: ${write}\n+${writtenText}*** End Patch\nEOF`
  const content = [{ type: 'output_text', text: closingSentence, annotations: [] }]
  const item = write
    ? {
        type: 'function_call',
        id: `fc_${id}`,
        call_id: `call_${id}`,
        name: 'exec_command',
        arguments: JSON.stringify({ cmd }),
      }
    : { type: 'message', id: `msg_${id}`, role: 'assistant', status: 'completed', content }
  // Headers leave with the first event, so they are set before anything is sent. The reset time is
  // in seconds, one hour ahead.
  response.setHeader('x-codex-primary-used-percent', reportedUsedPercent)
  response.setHeader('x-codex-primary-window-minutes', 300)
  response.setHeader('x-codex-primary-reset-at', Math.floor(Date.now() / 1000) + 3600)
  const send = streamEvents(response)
  send('response.created', { response: { id: `resp_${id}` } })
  // Text is announced with empty content and then filled by a delta; a command comes whole in the
  // done event.
  if (!write) {
    send('response.output_item.added', { output_index: 0, item: { ...item, content: [] } })
    send('response.output_text.delta', { item_id: item.id, output_index: 0, content_index: 0, delta: closingSentence })
  }
  send('response.output_item.done', { output_index: 0, item })
  const usage = { input_tokens: 10, output_tokens: 5, total_tokens: 15 }
  send('response.completed', { response: { id: `resp_${id}`, output: [item], usage } })
}
