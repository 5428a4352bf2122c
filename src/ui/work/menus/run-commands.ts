import { queryOptions, useQuery } from '@tanstack/react-query'
import type { RepoCommand } from '#common/repositories/commands.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'

/** In place of a command's id: the editor begins a new one. */
export const newCommand = 'new'

/** Where the commands of a repository are edited. */
export const commandsPlace = (repoId: string, commandId?: string): string =>
  `/settings/repositories?${new URLSearchParams({ view: 'repo', id: repoId, ...(commandId && { command: commandId }) })}`

/** The command lines that people keep with a repository. */
export const repoCommandsQuery = ({ app }: Pick<BackendClient, 'app'>, repoId: string) =>
  queryOptions({ queryKey: queryKeys.repoCommands(repoId), queryFn: () => app.listRepoCommands(repoId) })

const none: readonly RepoCommand[] = []

export interface RunCommands {
  /** None while they are being read. */
  commands: readonly RepoCommand[]
  isLoading: boolean
  /** Why they could not be read. */
  error: Error | null
  /** The one that runs when nobody names another. */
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
