import { join } from 'node:path'
import type { Environment } from '../agent-adapter.ts'
import type { HomeLayout } from '../members/account-homes.ts'
import { homeOf } from '../shared/stored-files.ts'

export const codexId = 'codex'
export const archiveFolderName = 'archived_sessions'

export const defaultCodexHome = (env: Environment) => join(homeOf(env), '.codex')

/** The folder that holds an account's login, configuration and rollouts. */
export const codexHome = (env: Environment) => env.CODEX_HOME || defaultCodexHome(env)

export const configFileIn = (home: string) => join(home, 'config.toml')

/** Variables each of which signs the program in without a stored login. */
export const loginVariables = ['CODEX_API_KEY', 'OPENAI_API_KEY', 'CODEX_ACCESS_TOKEN']

export const homeLayout: HomeLayout = {
  configDir: codexHome,
  envFor: (folder) => ({ CODEX_HOME: folder }),
  sharedEntries: [
    ...['config.toml', 'hooks.json', 'AGENTS.md'].map((name) => ({ name, kind: 'file' as const })),
    ...['skills', 'prompts', 'rules', 'agents'].map((name) => ({ name, kind: 'dir' as const })),
  ],
  historyEntries: ['sessions', archiveFolderName],
  loginVariables,
}
