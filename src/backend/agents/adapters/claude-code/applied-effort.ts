/*
 * Turns the bridge's answer about efforts into a record by model, and names what that answer
 * depends on: the login, the settings files of the account and the folder, and environment
 * variables by prefix.
 */
import { join } from 'node:path'
import { claudeBridgeMethods } from '#common/agents/claude-bridge.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { AppliedEffortReport } from '../members/catalogue.ts'
import { readClaudeConfig } from './config/config-file.ts'
import { claudeConfigDir, claudeConfigPath } from './home.ts'

export const appliedEffortReport: AppliedEffortReport = {
  extMethod: claudeBridgeMethods.effort,
  parse(answer) {
    const efforts = recordOf(recordOf(answer)?.effortByModel)
    // A model whose effort is not usable text keeps its key with null; an answer without a record
    // of efforts gives no report.
    return efforts && Object.fromEntries(Object.entries(efforts).map(([id, effort]) => [id, textOf(effort) ?? null]))
  },
  loginInputs: (env) => [claudeConfigPath(env)],
  loginIdentity(env) {
    // Without an `oauthAccount` the identity still has its three fields, each undefined.
    const { accountUuid, emailAddress, organizationUuid } = recordOf(readClaudeConfig(env)?.oauthAccount) ?? {}
    return { accountUuid, emailAddress, organizationUuid }
  },
  inputs: (env, folder) => ({
    files: [
      join(claudeConfigDir(env), 'settings.json'),
      join(folder, '.claude/settings.json'),
      join(folder, '.claude/settings.local.json'),
    ],
    dirs: [],
  }),
  envPrefixes: ['ANTHROPIC_', 'CLAUDE_'],
}
