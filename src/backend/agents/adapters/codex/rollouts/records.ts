import { finiteNumberOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'

/** The payload of a record of this type. */
export function payloadOf(record: unknown, type: string): JsonRecord | undefined {
  const line = recordOf(record)
  return line?.type === type ? recordOf(line.payload) : undefined
}

export function eventOf(record: unknown, type: string): JsonRecord | undefined {
  const event = payloadOf(record, 'event_msg')
  return event?.type === type ? event : undefined
}

/** Newer versions write such items in place of the events `user_message` and `patch_apply_end`. */
export function completedItemOf(record: unknown, type: string): JsonRecord | undefined {
  const item = recordOf(eventOf(record, 'item_completed')?.item)
  return item?.type === type ? item : undefined
}

/** Milliseconds. */
export const timeOf = (record: unknown) => finiteNumberOf(Date.parse(textOf(recordOf(record)?.timestamp) ?? ''))

/** What the program itself tells the model in the user's name. */
const programNote =
  /^\s*(?:<(?:environment_context|user_instructions|turn_aborted|user_shell_command|subagent_notification|skill|hook_prompt|recommended_plugins)[\s>]|<\/?image[\s>]|# AGENTS\.md instructions)/

export const partTextsOf = (content: unknown) => recordsOf(content).flatMap(({ text }) => textOf(text) ?? [])

/** What somebody typed of a message of the user's. */
export const typedTextsOf = (message: JsonRecord) =>
  partTextsOf(message.content).filter((text) => !programNote.test(text))

/** The texts of a tool's output that is a list. */
export const outputTextsOf = (output: unknown) =>
  recordsOf(output).flatMap(({ type, text }) => (type === 'input_text' && typeof text === 'string' ? [text] : []))

export function toolOutputOf(record: unknown): JsonRecord | undefined {
  const item = payloadOf(record, 'response_item')
  return item?.type === 'function_call_output' || item?.type === 'custom_tool_call_output' ? item : undefined
}
