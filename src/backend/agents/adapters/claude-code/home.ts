import { join } from 'node:path'
import type { Environment } from '../agent-adapter.ts'
import { homeOf } from '../shared/stored-files.ts'

export const claudeCodeId = 'claude-code'

/** The folder that holds an account's transcripts, settings, plugins and login. */
export const claudeConfigDir = (env: Environment) => env.CLAUDE_CONFIG_DIR || join(homeOf(env), '.claude')

/** The account's configuration file. The default account's lies beside its folder, any other's inside. */
export const claudeConfigPath = (env: Environment) => join(env.CLAUDE_CONFIG_DIR || homeOf(env), '.claude.json')
