import { parse, type ParseError } from 'jsonc-parser'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { Environment } from '../agent-adapter.ts'

/**
 * The variable through which one launch gets settings that no file has. What the person put there stays: records are
 * merged, lists are joined.
 */
export function launchConfigEnv(env: Environment, added: JsonRecord): Environment {
  const errors: ParseError[] = []
  const given: unknown = parse(env.OPENCODE_CONFIG_CONTENT?.trim() || '{}', errors, { allowTrailingComma: true })
  if (errors.length > 0 || !isRecord(given)) throw new Error('OPENCODE_CONFIG_CONTENT is not valid JSON.')
  return { OPENCODE_CONFIG_CONTENT: JSON.stringify(merge(given, added)) }
}

function merge(given: unknown, added: unknown): unknown {
  if (Array.isArray(given) && Array.isArray(added)) return [...new Set([...given, ...added])]
  if (!isRecord(given) || !isRecord(added)) return added
  return {
    ...given,
    ...Object.fromEntries(Object.entries(added).map(([key, value]) => [key, merge(given[key], value)])),
  }
}
