import { createConfigSubProvider } from '../config/config-sub-provider.ts'
import type { ConfigGitSubProvider } from '../config/types.ts'
import type { SubProviderContext } from './context.ts'

/** The areas of the repository provider. Every operation of theirs takes the repository path first. */
export interface SubProviders {
  config: ConfigGitSubProvider
}

export const subProviderFactories: {
  [Name in keyof SubProviders]: (context: SubProviderContext) => SubProviders[Name]
} = {
  config: createConfigSubProvider,
}
