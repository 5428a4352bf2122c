import type { McpListing, McpTarget } from '#common/agents/mcp-servers.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SettingToggle } from '../settings/settings-parts.tsx'
import { isServerOn, useMcpSwitch, type McpChangeNotifier, type PendingMcpLaunch } from './use-mcp-changes.ts'

type Overrides = PendingMcpLaunch['overrides']

/** The overrides with this server's switch set; null removes it, so that the configuration decides again. */
export function withMcpSwitch(overrides: Overrides = {}, name: string, value: boolean | null): Record<string, boolean> {
  const { [name]: _before, ...others } = overrides
  return value === null ? others : { ...others, [name]: value }
}

/** The servers as switches of a launch or session; none for agents that can't switch them for one session. */
export function useMcpToggles(
  listing: McpListing | null | undefined,
  target: McpTarget,
  { launch, onChanged }: { launch: PendingMcpLaunch; onChanged?: McpChangeNotifier },
): SettingToggle[] {
  const t = useTranslation()
  const flip = useMcpSwitch(target, { launch, onChanged })
  if (!listing?.sessionSwitches) return []
  return listing.servers.map((server) => {
    const { name, offInAgentConfig = false, scope } = server
    return {
      key: `${scope}:${name}`,
      name,
      description: offInAgentConfig ? t('mcp.manager.offInAgentConfig') : undefined,
      checked: isServerOn(server, launch),
      disabled: offInAgentConfig,
      onChange: (isOn) => flip(server, undefined, isOn),
    }
  })
}
