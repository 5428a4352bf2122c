import { join } from 'node:path'
import type { JsonRecord } from '#common/json/read.ts'
import type { Environment } from '../agent-adapter.ts'
import { readJsonFile } from '../shared/json-settings-file.ts'
import { homeOf } from '../shared/stored-files.ts'

export const copilotId = 'copilot'

export const modeIdOf = (name: string) => `https://agentclientprotocol.com/protocol/session-modes#${name}`

/** The folder that holds an account's settings and conversations. */
export const copilotHome = (env: Environment) => env.COPILOT_HOME || join(homeOf(env), '.copilot')

/** What the program remembers by itself; the person's choices are in `settings.json`. */
export const configPath = (env: Environment) => join(copilotHome(env), 'config.json')

/** Reads `config.json`, which begins with comments. Fails when it is damaged. */
export const readCopilotConfig = (env: Environment): Promise<JsonRecord> =>
  readJsonFile(configPath(env), { jsonc: true })

export const sessionStateDir = (env: Environment) => join(copilotHome(env), 'session-state')

export const eventsPath = (sessionId: string, env: Environment) => join(sessionStateDir(env), sessionId, 'events.jsonl')

/** Whether the program uses a model provider of the person's own, for which it needs no GitHub login. */
export const hasOwnProvider = (env: Environment) => Boolean(env.COPILOT_PROVIDER_BASE_URL)
