/*
 * Lays out the start page of the remote settings: the saved hosts with buttons to add one, the
 * machines that were found, and a setting for remote windows. It keeps no state. Each action ends
 * in a call of show() with the search that names the next view, either a kind of host to add or
 * the id of a host to open. A machine that was just saved is opened the same way as one picked
 * from the list.
 */
import { Plus } from 'lucide-react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { isWindowsPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { AlwaysDesktopUiSetting } from '../always-desktop-ui-setting.tsx'
import styles from '../remote-settings.module.css'
import type { RemoteEnvironmentsSearch } from '../settings-remote-environments.search.ts'
import { FoundMachines } from './found-machines.tsx'
import { HostList } from './host-list.tsx'

/**
 * The platform can't change while the page is open, so it is asked once when the module loads. It
 * decides whether adding a WSL distribution is offered.
 */
const isWindows = isWindowsPlatform()

interface HostsHomeProps {
  /**
   * Passed on as it is. An empty list is handled by HostList, and the buttons to add a host stay
   * in place.
   */
  saved: readonly ConnectionConfig[]
  /** The address names a host, which is gone. */
  isHostNamed: boolean
  /**
   * Takes { add: 'ssh' } or { add: 'wsl' } to begin adding a host, and { host: id } to open one.
   */
  show: (search: RemoteEnvironmentsSearch) => void
}

/**
 * If the address names a host, the section about remote windows is left out, while the lists stay
 * so that another host can be picked.
 */
export function HostsHome({ saved, isHostNamed, show }: HostsHomeProps) {
  const t = useTranslation()
  // Called with the id of a section, it gives the props that are spread into SettingsSection. The
  // three ids used below must be known to it.
  const section = useSettingsSections()
  return (
    <>
      <SettingAnchor settingId="remote.environments">
        <SettingsSection
          {...section('remote-environments')}
          surface="plain"
          aside={
            <div className={styles.aside}>
              {isWindows && (
                <Button size="sm" data-open-row="wsl" onClick={() => show({ add: 'wsl' })}>
                  <Plus aria-hidden />
                  {t('remote.wizard.wsl')}
                </Button>
              )}
              <Button
                size="sm"
                variant="primary"
                data-open-row="ssh"
                data-adds-host
                onClick={() => show({ add: 'ssh' })}
              >
                <Plus aria-hidden />
                {t('remote.hosts.add')}
              </Button>
            </div>
          }
        >
          <HostList saved={saved} onOpen={(host) => show({ host })} />
        </SettingsSection>
      </SettingAnchor>
      <SettingsSection {...section('found-machines')} surface="plain">
        <FoundMachines onSaved={(host) => show({ host })} />
      </SettingsSection>
      {!isHostNamed && (
        <SettingsSection {...section('remote-windows')}>
          <AlwaysDesktopUiSetting />
        </SettingsSection>
      )}
    </>
  )
}
