/*
 * Lays out the agent tools page in two sections: the language model's settings with its key and
 * two switches, and the list of MCP servers. `section(id)` yields the props that are spread into a
 * `SettingsSection`, so the ids passed here are those declared in
 * settings-agent-tools.sections.ts, and a renamed id has to change in both.
 */
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { SettingSwitch } from '#ui/components/settings/setting-controls.tsx'
import { SettingText } from '../frame/setting-text.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { McpServers } from './mcp-servers.tsx'
import { ModelKeyControl } from './model-key.tsx'

export default function AgentToolsSettingsPage() {
  const section = useSettingsSections()
  return (
    <>
      <SettingsSection {...section('agent-git-tools')}>
        <SettingText settingId="agents.model-endpoint" placeholder="http://127.0.0.1:11434/v1" />
        <SettingText settingId="agents.model-id" />
        <ModelKeyControl />
        <SettingSwitch settingId="agents.sync" />
        <SettingSwitch settingId="agents.compose" />
      </SettingsSection>
      <SettingsSection {...section('mcp-servers')}>
        <SettingAnchor settingId="agents.mcp-servers">
          <McpServers />
        </SettingAnchor>
      </SettingsSection>
    </>
  )
}
