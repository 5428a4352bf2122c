import { useQuery } from '@tanstack/react-query'
import type { InstalledEditor } from '#contract/requests/host.ts'
import { useBackendClient } from '../client/backend-client.ts'
import { getLocalShell } from './shell-capabilities.ts'

const none: readonly InstalledEditor[] = []

/** The editors that open the files of this window: in one that shows another machine, those of the person's own computer. */
export function useInstalledEditors({ enabled = true } = {}): readonly InstalledEditor[] {
  const { app } = useBackendClient()
  const { data = none } = useQuery({
    queryKey: ['installedEditors', 'named'],
    queryFn: (): Promise<readonly InstalledEditor[]> =>
      (getLocalShell()?.getInstalledEditors ?? app.getInstalledEditors)(),
    enabled,
  })
  return data
}
