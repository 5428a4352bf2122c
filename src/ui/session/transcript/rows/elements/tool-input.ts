import { isRecord } from '#common/json/read.ts'

/** The input of a tool as it is shown. */
export interface ToolInputTexts {
  command?: string
  /** As JSON. */
  rest?: string
}

/** Some agents give a command as its words. */
export function printToolInput(input: unknown): ToolInputTexts {
  if (!isRecord(input)) return input === undefined || input === null || input === '' ? {} : { rest: printJson(input) }
  const { command, ...others } = input
  const text = Array.isArray(command) ? command.join(' ') : command
  const isEmpty = (record: object) => Object.keys(record).length === 0
  if (typeof text !== 'string' || text === '') return isEmpty(input) ? {} : { rest: printJson(input) }
  return isEmpty(others) ? { command: text } : { command: text, rest: printJson(others) }
}

const printJson = (value: unknown) => JSON.stringify(value, undefined, 2) ?? ''
