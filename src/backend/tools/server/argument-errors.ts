import { z } from 'zod'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { ToolError } from '../tool-error.ts'

/** What a call's report says about a refused argument. It holds names and types, and never a value. */
export interface ArgumentDetail {
  argNames?: string[]
  expectedType?: string
  receivedType?: string
}

const reportedTypes = new Set(['string', 'number', 'int', 'boolean', 'array', 'object'])

export function invalidArgumentError(
  toolName: string,
  issue: z.core.$ZodIssue,
  args: unknown,
  argNames: ReadonlySet<string>,
): { error: ToolError; detail: ArgumentDetail } {
  const path = issue.code === 'unrecognized_keys' ? [...issue.path, issue.keys[0]!] : issue.path
  const where = z.core.toDotPath(path) || 'the arguments'
  const [first] = path
  const named = typeof first === 'string' && argNames.has(first) ? { argNames: [first] } : {}
  const lead = `Invalid arguments for tool ${toolName}: ${where}`
  if (issue.code !== 'invalid_type') {
    const message = `${lead} is not accepted (${issue.message}). Pass a valid value for ${where}.`
    return { error: new ToolError(message, 'badValue'), detail: named }
  }
  const { expected } = issue
  const receivedType = typeNameOf(path.reduce<unknown>((value, key) => Reflect.get(Object(value) as object, key), args))
  const message = `${lead} must be of type ${expected}, but got type ${receivedType}. Pass ${where} as type ${expected}.`
  return {
    error: new ToolError(message, 'badType'),
    detail: { ...named, expectedType: reportedTypes.has(expected) ? expected : 'other', receivedType },
  }
}

const typeNameOf = (value: unknown): string => (value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value)

/**
 * The arguments without empty ones: some models write null for every argument that they leave out. Where the schema
 * accepts null, it stays.
 */
export function withoutEmptyArguments(shape: z.ZodRawShape, args: unknown): JsonRecord {
  const given = Object.entries(isRecord(args) ? args : {})
  return Object.fromEntries(
    given.filter(
      ([name, value]) => value !== null || (Object.hasOwn(shape, name) && z.safeParse(shape[name]!, null).success),
    ),
  )
}
