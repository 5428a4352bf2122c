import { hashKey, useMutation, useQueryClient, type QueryClient } from '@tanstack/react-query'
import type { McpListing, McpServer, McpTarget, McpToggle, McpToolListing } from '#common/agents/mcp-servers.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { beginMcpSwitch, readAfterMcpSwitches } from './switches-in-flight.ts'

/** A change of an agent's MCP servers other than a switch. A failure is told in a toast, and nothing changes in the cache. */
export function useMcpChange<Input, Answer>(
  change: (agent: BackendClient['agent'], input: Input) => Promise<Answer>,
  failed: PlainMessageKey,
  onSuccess?: (queryClient: QueryClient, input: Input, answer: Answer) => void,
) {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: (input: Input) => change(agent, input),
    onSuccess: (answer, input) => onSuccess?.(queryClient, input, answer),
    onError: (cause) => toast.error({ title: translate(failed), cause }),
  })
}

const listKeyOf = ({ adapterId, cwd, accountId = null, name, scope, tool }: McpToggle) =>
  tool === undefined
    ? queryKeys.mcpServers(adapterId, cwd, accountId)
    : queryKeys.mcpTools(adapterId, cwd, accountId, scope, name)

/**
 * Shows a switch in the cached list before the back end has answered. Answers its earlier state, or nothing when no
 * list is cached.
 */
function showSwitch(queryClient: QueryClient, toggle: McpToggle, enabled: boolean): boolean | undefined {
  const { name, scope, tool } = toggle
  let before: boolean | undefined
  const flip = <Entry extends { enabled: boolean }>(entries: readonly Entry[], isMeant: (entry: Entry) => boolean) =>
    entries.map((entry) => {
      if (!isMeant(entry)) return entry
      before = entry.enabled
      return { ...entry, enabled }
    })
  const queryKey = listKeyOf(toggle)
  if (tool === undefined) {
    queryClient.setQueryData<McpListing | null>(
      queryKey,
      (listing) =>
        listing && {
          ...listing,
          servers: flip(listing.servers, (server) => server.name === name && server.scope === scope),
        },
    )
  } else {
    queryClient.setQueryData<McpToolListing | null>(
      queryKey,
      (listing) => listing && { ...listing, tools: flip(listing.tools, (each) => each.name === tool) },
    )
  }
  return before
}

/** Switches a server or one of its tools. Several may be on their way: the lists are read again after the last of them. */
export function useSetMcpEnabled() {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    async mutationFn(toggle: McpToggle) {
      const queryKey = listKeyOf(toggle)
      const end = beginMcpSwitch(queryClient)
      readAfterMcpSwitches(queryClient, hashKey(queryKey), () => void queryClient.invalidateQueries({ queryKey }))
      try {
        await cancelRead(queryClient, queryKey)
        const before = showSwitch(queryClient, toggle, toggle.enabled)
        try {
          await agent.setMcpEnabled(toggle)
        } catch (err) {
          if (before !== undefined) showSwitch(queryClient, toggle, before)
          throw err
        }
      } finally {
        end()
      }
    },
    onError: (cause) => toast.error({ title: translate('mcp.manager.changeFailed'), cause }),
  })
}

/** The MCP switches of one launch or session, which leave the agent's configuration alone. */
export interface PendingMcpLaunch {
  /** Servers that are switched differently than in the configuration, by name. */
  overrides: Readonly<Record<string, boolean>>
  /** Null takes the server's own switch away. */
  onChange: (server: string, value: boolean | null) => void
}

/**
 * Called for each change that a running agent hasn't heard of, with its name. Two `toggle`s of the same name cancel
 * each other out.
 */
export type McpChangeNotifier = (id: string, kind: 'toggle' | 'change') => void

export const isServerOn = (
  { enabled, name, offInAgentConfig }: Pick<McpServer, 'enabled' | 'name' | 'offInAgentConfig'>,
  launch?: Pick<PendingMcpLaunch, 'overrides'>,
): boolean => !offInAgentConfig && (launch?.overrides[name] ?? enabled)

export type McpSwitch = (server: McpServer, tool?: { name: string; enabled: boolean }, value?: boolean) => void

/** What the switches of a list of servers call. Without a value, a server is switched to its other state. */
export function useMcpSwitch(
  target: McpTarget,
  { launch, onChanged }: { launch?: PendingMcpLaunch | undefined; onChanged?: McpChangeNotifier | undefined },
): McpSwitch {
  const { mutateAsync: setEnabled } = useSetMcpEnabled()
  return (server, tool, value) => {
    const { name, scope, toggleLevel: level } = server
    const id = `${scope}:${name}${tool ? `/${tool.name}` : ''}`
    if (launch && !tool) {
      const next = value ?? !isServerOn(server, launch)
      launch.onChange(name, next === server.enabled ? null : next)
      return onChanged?.(id, 'toggle')
    }
    const enabled = value ?? !(tool ?? server).enabled
    setEnabled({ ...target, name, scope, level, enabled, ...(tool && { tool: tool.name }) }).then(
      () => onChanged?.(id, tool ? 'change' : 'toggle'),
      // The mutation has shown the failure in a toast.
      () => {},
    )
  }
}
