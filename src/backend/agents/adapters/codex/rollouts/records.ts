import { finiteNumberOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'

/** The payload of a record, if that is of the given type. */
export function payloadOf(record: unknown, type: string): JsonRecord | undefined {
  const line = recordOf(record)
  return line?.type === type ? recordOf(line.payload) : undefined
}

export function eventOf(record: unknown, type: string): JsonRecord | undefined {
  const event = payloadOf(record, 'event_msg')
  return event?.type === type ? event : undefined
}

/**
 * A finished item of the given type. Newer versions write such items in place of the events `user_message` and
 * `patch_apply_end`.
 */
export function completedItemOf(record: unknown, type: string): JsonRecord | undefined {
  const item = recordOf(eventOf(record, 'item_completed')?.item)
  return item?.type === type ? item : undefined
}

/** When a record was written, in milliseconds. */
export const timeOf = (record: unknown) => finiteNumberOf(Date.parse(textOf(recordOf(record)?.timestamp) ?? ''))

/** The beginning of what the program itself tells the model in the user's name. */
const programNote =
  /^\s*(?:<(?:environment_context|user_instructions|turn_aborted|user_shell_command|subagent_notification|skill|hook_prompt|recommended_plugins)[\s>]|<\/?image[\s>]|# AGENTS\.md instructions)/

export const partTextsOf = (content: unknown) => recordsOf(content).flatMap(({ text }) => textOf(text) ?? [])

/** The texts of a user's message that somebody typed. */
export const typedTextsOf = (message: JsonRecord) =>
  partTextsOf(message.content).filter((text) => !programNote.test(text))

/** The texts of a tool's output that is a list. */
export const outputTextsOf = (output: unknown) =>
  recordsOf(output).flatMap(({ type, text }) => (type === 'input_text' && typeof text === 'string' ? [text] : []))

export function toolOutputOf(record: unknown): JsonRecord | undefined {
  const item = payloadOf(record, 'response_item')
  return item?.type === 'function_call_output' || item?.type === 'custom_tool_call_output' ? item : undefined
}
