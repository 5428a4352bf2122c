/*
 * Shows the settings of the one machine that a remote window is bound to: how it is displayed, and
 * its forwarded ports. Each section depends on a member of the bridge and is left out if that is
 * missing; the ports are for connections of type ssh alone.
 */
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSetOwnDisplay } from '#ui/remote/data/actions.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { useWindowConnection } from '#ui/remote/data/window-values.ts'
import { HostDisplay } from '../host/host-display.tsx'
import { describeAddress } from '../hosts/describe-host.ts'
import { PortForwardSection } from './port-forward-section.tsx'

/** In a window that shows another machine: that one alone. */
export function WindowHost() {
  const t = useTranslation()
  const config = useWindowConnection()
  const { mutate: setDisplay } = useSetOwnDisplay()
  const bridge = getRemoteBridge()
  // An empty name gives way to the address. The name from the bridge serves while there is no
  // config.
  const host = config ? config.name || describeAddress(config) : (bridge?.connection?.name ?? '')
  return (
    <>
      {config && bridge?.setOwnDisplay && (
        <SettingsSection
          id="window-host"
          title={t('remote.panel.window')}
          description={t('remote.panel.windowHelp', { host })}
        >
          <HostDisplay config={config} host={host} onChange={setDisplay} />
        </SettingsSection>
      )}
      {bridge?.openPortForward && config?.type === 'ssh' && <PortForwardSection host={host} />}
    </>
  )
}
