import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'

/** What a chat lays over the configuration. Undefined when the variable holds anything but a JSON object. */
export const readChatOverrides = (env: Environment): JsonRecord | undefined =>
  env.CODEX_CONFIG ? recordOf(parseJson(env.CODEX_CONFIG)) : {}

/** The same for the program in a terminal; `raw` is TOML. */
export const overrideArgs = (key: string, raw: string) => ['-c', `${key}=${raw}`]
