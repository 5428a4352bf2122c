import { join } from 'node:path'
import type { Environment } from '../agent-adapter.ts'
import { homeOf } from '../shared/stored-files.ts'

export const grokId = 'grok'

/** The folder that holds an account's login, settings and conversations. */
export const grokHome = (env: Environment) => env.GROK_HOME || join(homeOf(env), '.grok')

export const configPath = (env: Environment) => join(grokHome(env), 'config.toml')

/** A conversation's folder has its summary from the start, and its updates from the first prompt on. */
export const summaryFile = 'summary.json'
export const updatesFile = 'updates.jsonl'
