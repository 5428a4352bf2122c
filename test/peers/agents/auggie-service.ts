/*
 * Scripts the replies of an Auggie tenant as a table from path to `Dialect`. The fixed replies go
 * through `answer`, while the chat path looks at the request and either calls a tool to write a
 * file or closes with a sentence.
 */
import { closingSentence, writeWord, writtenText, type Dialect } from './model.ts'

/**
 * Exported so that a test can compare the credits shown with those served here.
 */
export const remainingCredits = 750

const answer =
  (body: object): Dialect =>
  (_turn, response) =>
    void response.setHeader('content-type', 'application/json').write(JSON.stringify(body))

/** What a tenant serves, by path. `path` is the file to write, within the workspace. */
export const auggieService = (path: string): Record<string, Dialect> => ({
  '/get-models': answer({
    default_model: 'scripted',
    models: [{ name: 'scripted', suggested_prefix_char_count: 1, suggested_suffix_char_count: 1 }],
    languages: [],
    feature_flags: {
      model_info_registry: JSON.stringify({
        scripted: { displayName: 'Scripted', shortName: 'scripted', effortLevels: ['low', 'high'] },
      }),
      cli_agent_chat_model: 'scripted',
    },
  }),
  '/agents/list-remote-tools': answer({ tools: [] }),
  '/get-credit-info': answer({
    usage_units_remaining: remainingCredits,
    display_info: { usage_unit_display_name: 'credits' },
  }),
  '/chat-stream'({ body, id }, response) {
    // A request that offers no tools gets the closing sentence even if it has the word:
    // `flat()[0]` is then undefined.
    const writes = JSON.stringify([body.message, body.nodes]).includes(writeWord) && [body.tool_definitions].flat()[0]
    const input_json = JSON.stringify({ instructions_reminder: '', path, file_content: writtenText })
    const call = {
      id: 1,
      type: 5,
      content: '',
      tool_use: { tool_use_id: `call_${id}`, tool_name: 'save-file', input_json },
    }
    const line = writes
      ? { text: '', nodes: [call], stop_reason: 3 }
      : { text: closingSentence, nodes: [{ id: 1, type: 0, content: closingSentence }], stop_reason: 1 }
    // The stream is one JSON object per line, so the newline ends the message.
    response.write(`${JSON.stringify(line)}\n`)
  },
})
