import { join } from 'node:path'
import type { Environment } from '../agent-adapter.ts'
import type { HomeLayout } from '../members/account-homes.ts'
import { homeOf } from '../shared/stored-files.ts'

/** What is known of the program. 0.36 was tried; nothing of 0.37 or 1.x was ever seen. */

export const auggieId = 'auggie'
export const auggiePackage = '@augmentcode/auggie'

/** The command line, the history and the sign-in differ between the two families. */
export type VersionClass = 'legacy' | '1.2.1' | 'unknown'

/** Major, minor and patch of a stable version, which may be followed by a remark such as its commit. */
export const stableVersionOf = (text: string | null) =>
  /^(\d+)\.(\d+)\.(\d+)(?=$|\s)/
    .exec(text ?? '')
    ?.slice(1)
    .map(Number) as [number, number, number] | undefined

/** The family of a version. For a sign-in, and only then, later versions of 1.x count as 1.2.1. */
export function classifyVersion(version: string | null, purpose: 'launch' | 'sign-in' = 'launch'): VersionClass {
  const [major, minor = 0, patch] = stableVersionOf(version) ?? []
  if (major === 0 && (minor === 36 || minor === 37)) return 'legacy'
  return major === 1 && (purpose === 'sign-in' ? minor >= 2 : minor === 2 && patch === 1) ? '1.2.1' : 'unknown'
}

const defaultDataFolder = (env: Environment) => join(homeOf(env), '.augment')

/** The folder that holds an account's session, settings and history. */
export const dataFolderOf = (env: Environment) =>
  env.AUGMENT_CACHE_DIR || env.AUGGIE_CODING_AGENT_DIR || defaultDataFolder(env)

export const dataFolderEnv = (folder: string) => ({ AUGMENT_CACHE_DIR: folder, AUGGIE_CODING_AGENT_DIR: folder })

/** Points the program at the account's folder. Version 0.36 reads neither of the variables that do. */
export const homeArgs = (env: Environment) =>
  dataFolderOf(env) === defaultDataFolder(env) ? [] : ['--augment-cache-dir', dataFolderOf(env)]

export const homeLayout: HomeLayout = {
  configDir: dataFolderOf,
  envFor: dataFolderEnv,
  sharedEntries: [
    { name: 'settings.json', kind: 'file' },
    ...['rules', 'commands', 'agents', 'skills'].map((name) => ({ name, kind: 'dir' as const })),
  ],
  historyEntries: ['sessions', 'sessions-v2'],
  loginVariables: ['AUGMENT_SESSION_AUTH'],
}

export const modelListArgs = ['model', 'list', '--json']
export const effortFlag = '--reasoning-effort'

/** Paths below the address of the account's tenant. */
export const balancePaths = { primary: 'get-credit-info', secondary: 'get-billing-summary' }

export const signInOutput = {
  address: /(https:\/\/\S*[?&]client_id=\S+)/,
  failure: /Authentication failed|Login failed/i,
  success: /Successfully authenticated|Login successful/,
}
