import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import { settings } from '#contract/settings/values.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'

/** The embedded browser of this window; undefined where there is none, or the person has turned it off. */
export function useAgentBrowserHost(): HostAgentBrowser | undefined {
  const { value: isOn } = useAppSetting(settings['agents.browser'].key)
  return isOn === false ? undefined : getHostBridge()?.agentBrowser
}
