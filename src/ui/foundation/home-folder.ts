import { useQuery } from '@tanstack/react-query'
import { queryKeys } from './cache/query-keys.ts'
import { useBackendClient } from './client/backend-client.ts'

/** The home folder of the back end's machine, once it is known. */
export function useHomeFolder(): string | undefined {
  const { app } = useBackendClient()
  return useQuery({ queryKey: queryKeys.directoryHome(), queryFn: () => app.getHomeDirectory(), staleTime: Infinity })
    .data
}

/** A path as its person would write it. */
export function shortenHome(path: string, home: string | undefined): string {
  if (!home || !path.startsWith(home)) return path
  const rest = path.slice(home.length)
  return rest === '' || /^[\\/]/.test(rest) ? `~${rest}` : path
}
