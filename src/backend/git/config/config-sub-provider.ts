/*
 * Joins the configuration functions into one provider; the general git config and git directory
 * readers are built first, because the qm config and the current-user reader work through them.
 */
import type { SubProviderContext } from '../providers/context.ts'
import { createCurrentUserReader } from './current-user.ts'
import { createGitConfig } from './git-config.ts'
import { createGitDirReader } from './git-dir.ts'
import { createQmConfig } from './qm-config.ts'
import type { ConfigGitSubProvider } from './types.ts'

export function createConfigSubProvider(context: SubProviderContext): ConfigGitSubProvider {
  const config = { ...createGitConfig(context), ...createGitDirReader(context) }
  return { ...config, ...createQmConfig(context, config), getCurrentUser: createCurrentUserReader(context, config) }
}
