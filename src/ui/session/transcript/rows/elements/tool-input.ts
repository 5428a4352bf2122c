import { isRecord } from '#common/json/read.ts'

/** The texts for showing a tool's input. */
export interface ToolInputTexts {
  command?: string
  /** The remaining input as JSON. */
  rest?: string
}

/** Formats a tool's input. Some agents send a command as a list of words. */
export function printToolInput(input: unknown): ToolInputTexts {
  if (!isRecord(input)) return input === undefined || input === null || input === '' ? {} : { rest: printJson(input) }
  const { command, ...others } = input
  const text = Array.isArray(command) ? command.join(' ') : command
  const isEmpty = (record: object) => Object.keys(record).length === 0
  if (typeof text !== 'string' || text === '') return isEmpty(input) ? {} : { rest: printJson(input) }
  return isEmpty(others) ? { command: text } : { command: text, rest: printJson(others) }
}

const printJson = (value: unknown) => JSON.stringify(value, undefined, 2) ?? ''
