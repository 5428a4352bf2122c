import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { RemoteHostChip } from '#ui/remote/chip/host-chip.tsx'
import { useWindowConnectionState } from '#ui/remote/data/window-values.ts'

/** Names the machine that is being set up; nothing where it is this one. */
export function RemoteNameChip() {
  const t = useTranslation()
  const config = useWindowConnectionState()?.config
  if (getHostBridge()?.bindingKind !== 'remote' || !config) return null
  const { name, type, accent } = config
  return <RemoteHostChip name={name || t('remote.chip.remoteName')} type={type} accent={accent ?? undefined} />
}
