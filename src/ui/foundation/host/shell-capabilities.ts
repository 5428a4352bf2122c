import { useQuery } from '@tanstack/react-query'
import type { HostLocalShell, ShellCapabilities } from '#contract/desktop-channels/host-bridge.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { queryKeys } from '../cache/query-keys.ts'
import { getHostBridge } from '../host-bridge.ts'

const all: ShellCapabilities = { editor: true, fileManager: true, terminal: true, reveal: true }
const none: ShellCapabilities = { editor: false, fileManager: false, terminal: false, reveal: false }

/**
 * In a window that shows another machine: the programs of this computer, as far as they reach that machine's files. In
 * every other window the back end opens them, and a browser has none.
 */
export function getLocalShell(): HostLocalShell | undefined {
  const host = getHostBridge()
  return host?.bindingKind === 'remote' ? host.shell : undefined
}

/** What this window can do on the person's own desktop with the files that it shows. */
export function useShellCapabilities(): ShellCapabilities {
  const host = getHostBridge()
  const shell = getLocalShell()
  const { data = none } = useQuery({
    queryKey: queryKeys.shellCapabilities(host?.remote?.connection?.configId ?? null),
    queryFn: () => shell!.capabilities(),
    enabled: shell !== undefined,
    staleTime: Infinity,
  })
  return host?.bindingKind === 'local' ? all : data
}

/** Each desktop's own name for showing a file in its folder. */
export function revealLabelKey(): PlainMessageKey {
  const { platform } = navigator
  if (/^mac/i.test(platform)) return 'hostOpen.reveal.mac'
  return /^win/i.test(platform) ? 'hostOpen.reveal.windows' : 'hostOpen.reveal.linux'
}
