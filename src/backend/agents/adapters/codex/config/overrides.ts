import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'

/**
 * The settings that a chat lays over the configuration file. Undefined when the variable holds anything but a JSON
 * object.
 */
export const readChatOverrides = (env: Environment): JsonRecord | undefined =>
  env.CODEX_CONFIG ? recordOf(parseJson(env.CODEX_CONFIG)) : {}

/** A setting laid over the configuration of a program in a terminal; `raw` is TOML. */
export const overrideArgs = (key: string, raw: string) => ['-c', `${key}=${raw}`]
