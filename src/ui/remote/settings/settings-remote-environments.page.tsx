/*
 * Chooses what the settings page for remote machines shows. Without a remote bridge that is a
 * notice, in a window bound to another machine that machine alone, and otherwise the saved hosts.
 * There the search parameters decide between a wizard, one host and the lists, and a password
 * typed in a wizard is carried in state to the view of the new host.
 */
import { useEffect, useState } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRowFocus } from '#ui/components/settings/open-rows.tsx'
import { usePageSearch } from '#ui/components/settings/page-search.ts'
import { usePruneStaleIdentities } from '#ui/remote/data/actions.ts'
import { useSavedConnections } from '#ui/work/machines/reads.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { HostDetail } from './host/host-detail.tsx'
import { HostsHome } from './hosts/hosts-home.tsx'
import type { RemoteEnvironmentsSearch } from './settings-remote-environments.search.ts'
import { UnsupportedPanel } from './unsupported-panel.tsx'
import { WindowHost } from './window-host/window-host.tsx'
import { AddHostWizard } from './wizard/add-host-wizard.tsx'
import { AddWslDistribution } from './wizard/add-wsl-distribution.tsx'

export default function RemoteEnvironmentsSettingsPage() {
  if (!getRemoteBridge()) return <UnsupportedPanel />
  return getHostBridge()?.bindingKind === 'remote' ? <WindowHost /> : <SavedHosts />
}

/** What the person typed for a new host, until the window has connected with it once. */
interface KeptPassword {
  /**
   * Compared by its id alone, so the password stays with the host when its other values are
   * edited.
   */
  config: ConnectionConfig
  password: string
}

/**
 * Looked up at the time of the call; null while no element with this attribute is on the page.
 */
const addButton = () => document.querySelector<HTMLElement>('[data-adds-host]')

function SavedHosts() {
  const t = useTranslation()
  const [{ host, add }, show] = usePageSearch<RemoteEnvironmentsSearch>()
  const { data: saved } = useSavedConnections()
  const [kept, setKept] = useState<KeptPassword | null>(null)
  useRowFocus(host ?? add, addButton)
  const { mutate: prune } = usePruneStaleIdentities()
  useEffect(() => prune(), [prune])
  // Stands below the hooks, which have to run in the same order on each render.
  if (!saved) return <LoadingStatus label={t('common.loading')} />

  const toList = () => show({})
  // Undefined, too, for an id that isn't saved; HostsHome then learns through isHostNamed that one
  // was asked for.
  const shown = saved.find(({ id }) => id === host)
  const wizard = {
    saved,
    onClose: toList,
    /** Takes the way back from the new host to the list, not to the wizard. */
    onSaved: (config: ConnectionConfig) => show({ host: config.id }, { replace: true }),
    onSaving(config: ConnectionConfig, password: string | undefined) {
      if (password) setKept({ config, password })
    },
    // A failure drops the password of its own host; one kept for another host stays.
    onSaveFailed: ({ id }: ConnectionConfig) => setKept((pair) => (pair?.config.id === id ? null : pair)),
  }
  if (add === 'ssh') return <AddHostWizard {...wizard} />
  if (add === 'wsl') return <AddWslDistribution {...wizard} />
  if (shown) {
    const password = kept?.config.id === shown.id ? kept.password : undefined
    // The key gives each host its own component state, so nothing typed for one shows up at the
    // next.
    return <HostDetail key={shown.id} config={shown} saved={saved} password={password} onClose={toList} />
  }
  return <HostsHome saved={saved} isHostNamed={host !== undefined} show={show} />
}
