import { join } from 'node:path'
import type { ToolKind } from '#common/session/acp.ts'
import type { Environment } from '../agent-adapter.ts'
import { readQuestionAtEnd } from '../shared/key-focus.ts'
import { homeOf } from '../shared/stored-files.ts'

/** What is assumed of the program. It was never seen running: whoever has it corrects this file. */

export const antigravityId = 'antigravity'
export const command = 'agy'

export const dataFolderOf = (env: Environment) => join(homeOf(env), '.gemini', 'antigravity-cli')
export const summariesFileName = 'conversation_summaries.db'
export const transcriptPathIn = (dataFolder: string, id: string) =>
  join(dataFolder, 'brain', id, '.system_generated', 'logs', 'transcript.jsonl')
export const mcpFileOf = (env: Environment) => join(homeOf(env), '.gemini', 'config', 'mcp_config.json')

export const flags = {
  resume: '--conversation',
  model: '--model',
  addFolder: '--add-dir',
  allowAll: '--dangerously-skip-permissions',
}

/**
 * Antigravity's questions are numbered lists with a marker before the chosen line. Its input line has such a marker
 * too, and stands last.
 */
export const readKeyFocus = readQuestionAtEnd(/[>❯›] \d\. \S(?!.*[>❯›])|Do you trust/)

export const pluginFolder = '.agents/plugins/orvane'
export const ruleSizeLimitBytes = 11_000

export const toolKinds: Record<string, ToolKind> = {
  view_file: 'read',
  list_dir: 'read',
  find_by_name: 'search',
  grep_search: 'search',
  search_web: 'search',
  read_url_content: 'fetch',
  write_to_file: 'edit',
  replace_file_content: 'edit',
  multi_replace_file_content: 'edit',
  run_command: 'execute',
}

/** The arguments of a tool call that say what it works on, the most telling first. */
export const subjectArguments = [
  'CommandLine',
  'TargetFile',
  'AbsolutePath',
  'Query',
  'Pattern',
  'DirectoryPath',
  'Url',
  'query',
]

/** Where an error stands in a step's message: `…Way` lists the field numbers of nested messages, from the outermost. */
export const errorStep = { type: 17, messageWay: [24, 3, 1], secondsWay: [1, 1] }

export const credentialFileNames = ['antigravity-oauth-token', 'oauth_creds.json']
export const keyring = { service: 'gemini', account: 'antigravity' }
export const tokenInfoAddress = 'https://oauth2.googleapis.com/tokeninfo'

/** Paths below the address of the quota service. That address isn't published, so a setting holds it. */
export const quotaPaths = [
  'loadCodeAssist',
  'retrieveUserQuotaSummary',
  'retrieveUserQuota',
  'fetchAvailableModels',
].map((name) => `/v1internal:${name}`)
