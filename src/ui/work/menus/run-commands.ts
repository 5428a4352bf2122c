import { queryOptions, useQuery } from '@tanstack/react-query'
import type { RepoCommand } from '#common/repositories/commands.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'

/** Used in place of a command's id, to open the editor with a new command. */
export const newCommand = 'new'

/** The settings page on which a repository's commands are edited. */
export const commandsPlace = (repoId: string, commandId?: string): string =>
  `/settings/repositories?${new URLSearchParams({ view: 'repo', id: repoId, ...(commandId && { command: commandId }) })}`

/** The commands that are saved with a repository. */
export const repoCommandsQuery = ({ app }: Pick<BackendClient, 'app'>, repoId: string) =>
  queryOptions({ queryKey: queryKeys.repoCommands(repoId), queryFn: () => app.listRepoCommands(repoId) })

const none: readonly RepoCommand[] = []

export interface RunCommands {
  /** Empty while the commands are being read. */
  commands: readonly RepoCommand[]
  isLoading: boolean
  /** Why the commands could not be read. */
  error: Error | null
  /** The repository's default command. */
  pinnedCommandId: string | null
  setDefault: (commandId: string) => void
  unsetDefault: () => void
}

export function useRunCommands(repoId: string): RunCommands {
  const { data: commands = none, isPending: isLoading, error } = useQuery(repoCommandsQuery(useBackendClient(), repoId))
  const key = `repos.defaultCommand.${repoId}`
  const { value } = useAppSetting(key)
  const { mutate } = useSetSetting()
  return {
    commands,
    isLoading,
    error,
    pinnedCommandId: typeof value === 'string' ? value : null,
    setDefault: (commandId) => mutate({ key, value: JSON.stringify(commandId) }),
    unsetDefault: () => mutate({ key, value: 'null' }),
  }
}
