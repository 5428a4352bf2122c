/*
 * Describes a pair of components, a panel and tiles, by their props alone, so that code can be
 * given them without importing an implementation.
 */
import type { ComponentType } from 'react'
import type { LaunchLink } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { PendingClone } from '#ui/tasks/composer/staged-resources.ts'

interface ProviderPanelCommonProps {
  kind: 'issue' | 'pr'
  onOpenTask: (taskId: string) => void
  autoFocus: boolean
}

/**
 * The mode decides the rest: 'task' needs just an id, 'collect' needs all three callbacks.
 */
export type ProviderPanelProps = ProviderPanelCommonProps &
  (
    | { mode: 'task'; taskId: string }
    | {
        mode: 'collect'
        collect: (links: readonly LaunchLink[]) => void
        collectWorktree: (config: RepoConfig) => void
        collectPendingClone: (clone: PendingClone) => void
      }
  )

/** Lists the issues and pull requests of connected providers, and connects them. */
export interface ProviderExplorer {
  ProviderPanel: ComponentType<ProviderPanelProps>
  ProviderTiles: ComponentType
}
