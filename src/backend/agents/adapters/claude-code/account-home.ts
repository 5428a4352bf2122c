/*
 * Describes which parts of a Claude Code configuration folder are shared between accounts, which
 * entries are history and which variables carry a login. The JSON configuration takes another
 * route: `prepareHome` hands the normal path and the account's path to `carrySharedConfig`, and
 * the file is not listed among the shared entries.
 */
import type { HomeLayout } from '../members/account-homes.ts'
import { carrySharedConfig } from './config/account-sync.ts'
import { claudeConfigDir, claudeConfigPath } from './home.ts'

export const homeLayout: HomeLayout = {
  configDir: claudeConfigDir,
  envFor: (folder) => ({ CLAUDE_CONFIG_DIR: folder }),
  sharedEntries: [
    ...['settings.json', 'CLAUDE.md', 'keybindings.json'].map((name) => ({ name, kind: 'file' as const })),
    ...['agents', 'commands', 'skills', 'rules', 'hooks', 'plugins', 'output-styles'].map((name) => ({
      name,
      kind: 'dir' as const,
    })),
  ],
  historyEntries: ['projects', 'file-history', 'todos', 'plans'],
  sharedHistoryInPlace: true,
  loginVariables: ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN'],
  // `.claude.json` holds the login too, so it cannot be linked.
  prepareHome: ({ normalEnv, accountEnv }) =>
    carrySharedConfig(claudeConfigPath(normalEnv), claudeConfigPath(accountEnv)),
}
