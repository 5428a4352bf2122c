/*
 * Lists the desktop's windows with a display name and a waiting count for each, and says which one
 * is asking. The host bridge supplies the list, its change event refreshes the query, and saved
 * connections turn machine ids into names.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import type { WindowEntry } from '#common/attention/other-windows.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { hostName } from '../settings/hosts/describe-host.ts'
import { useSavedConnections } from '#ui/work/machines/reads.ts'

const queryKey = ['desktopWindows']

export interface WindowEntries {
  entries: readonly WindowEntry[]
  selfId: string | null
}

/** The windows of this desktop, and how much waits in each. A browser has none, and a host's page isn't told of them. */
export function useWindowEntries(): WindowEntries {
  const queryClient = useQueryClient()
  const { listWindows, onWindowsChanged } = getHostBridge()?.window ?? {}
  const { data: windows } = useQuery({
    queryKey,
    // The assertion holds because `enabled` keeps the query from running by itself without
    // `listWindows`.
    queryFn: () => listWindows!(),
    enabled: listWindows !== undefined,
    retry: false,
  })
  // What `onWindowsChanged` returns becomes the effect's cleanup, so it has to be the function
  // that ends the subscription.
  useEffect(
    () => onWindowsChanged?.(() => void queryClient.invalidateQueries({ queryKey })),
    [onWindowsChanged, queryClient],
  )
  // Saved connections are read only once some window shows another machine.
  const { data: saved } = useSavedConnections(windows?.some(({ machine }) => machine) ?? false)
  return useMemo(() => {
    const nameOf = (machine: string) => {
      const config = saved?.find(({ id }) => id === machine)
      // Until the saved list arrives, or if the machine isn't in it, its id serves as the name.
      return config ? hostName(config) : machine
    }
    // Names may coincide, so `machineKey` keeps the raw id. A window without a machine keeps its
    // own label and gets the key `local`.
    return {
      entries: (windows ?? []).map(({ id, label, machine, waiting }) => ({
        id: String(id),
        label: machine ? nameOf(machine) : label,
        remote: machine ? nameOf(machine) : null,
        localMachine: !machine,
        machineKey: machine ?? 'local',
        waiting,
      })),
      selfId: windows?.find(({ isCurrent }) => isCurrent)?.id.toString() ?? null,
    }
  }, [windows, saved])
}
