import { useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { McpRestart, SettingToggle } from '#ui/agents/settings/settings-parts.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRestartSession } from '#ui/session/view/actions/lifecycle.ts'
import { useSetSessionMcpServer } from '#ui/session/view/actions/settings.ts'
import { useAgentSettingsPanel } from './agent-settings-panel.ts'

/** By server: the switches that the running agent hasn't heard of yet. */
type McpFlips = Readonly<Record<string, boolean>>

interface McpOptions {
  enabled: boolean
  /** The agent runs as its own program, which reads its servers only when it starts. */
  terminal: boolean
}

/** The MCP servers of a session's agent, each with a switch that counts for this session alone. */
export function useSessionMcpServers(
  session: SessionRecord,
  { enabled, terminal }: McpOptions,
  onRevalidateCapabilities: () => void,
) {
  const t = useTranslation()
  const { accountId, adapterId, id: sessionId, overrides } = session
  const [flipped, setFlipped] = useState<{ sessionId: string; flips: McpFlips }>({ sessionId, flips: {} })
  const flips = flipped.sessionId === sessionId ? flipped.flips : {}
  const set = useSetSessionMcpServer()
  const restart = useRestartSession()
  const { agentControls, onAgentSettingsOpenChange } = useAgentSettingsPanel(
    { mcpSelection: enabled ? { adapterId, accountId } : null, onRevalidateCapabilities },
    session,
  )
  const { mcp } = agentControls

  function onFlip(name: string, value: boolean): void {
    setFlipped((held) => {
      const { [name]: before, ...others } = held.sessionId === sessionId ? held.flips : {}
      // Whoever switches back and forth has changed nothing.
      return { sessionId, flips: before === undefined ? { ...others, [name]: value } : others }
    })
  }
  function onChange(name: string, isOn: boolean): void {
    if (terminal) onFlip(name, isOn)
    // A switch that was refused waits for no restart.
    set.mutate({ sessionId, name, enabled: isOn }, { onError: () => terminal && onFlip(name, !isOn) })
  }
  const pendingCount = Object.keys(flips).length
  const restartOffer: McpRestart | undefined =
    pendingCount === 0
      ? undefined
      : {
          pendingCount,
          restarting: restart.isPending,
          onRestart: () => restart.mutate({ sessionId }, { onSuccess: () => setFlipped({ sessionId, flips: {} }) }),
        }
  const isOn = (name: string, own: boolean) =>
    set.isPending && set.variables.name === name ? set.variables.enabled : (overrides?.mcpServers?.[name] ?? own)
  const servers = (mcp?.sessionSwitches ? mcp.servers : []).map((server): SettingToggle => {
    const { name, offInAgentConfig = false } = server
    return {
      key: `${server.scope}:${name}`,
      name,
      description: offInAgentConfig ? t('composer.settings.mcp.offInAgent') : undefined,
      checked: !offInAgentConfig && isOn(name, server.enabled),
      disabled: offInAgentConfig,
      onChange: (checked) => onChange(name, checked),
    }
  })
  return { mcp: { servers, restart: restartOffer }, onOpenChange: onAgentSettingsOpenChange }
}
