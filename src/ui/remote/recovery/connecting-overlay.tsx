/*
 * Covers the window while it connects to a machine, with the stage that was last reported and a
 * button to cancel. The name and the stage come from the connect state and the reported progress,
 * and cancelling goes through the remote bridge as a mutation whose result steers the button.
 */
import { useMutation } from '@tanstack/react-query'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { CancelOverlay } from '#ui/shell/hosts/window-overlays.tsx'
import { describeConnectStage } from '../data/connect-stages.ts'
import type { WindowConnectState } from '../data/connect-state.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { useConnectProgress } from '../data/window-values.ts'

interface ConnectingOverlayProps {
  connectState: WindowConnectState
  /** The window showed that machine before. */
  isAgain: boolean
}

export default function ConnectingOverlay({ connectState, isAgain }: ConnectingOverlayProps) {
  const t = useTranslation()
  const progress = useConnectProgress()
  // Without a bridge that can cancel, the result is false and the button is free again. True keeps
  // it busy after the call has ended, until the overlay goes away.
  const cancel = useMutation({ mutationFn: async () => (await getRemoteBridge()?.cancelConnect?.()) ?? false })
  const config = connectState.state === 'connecting' ? connectState.config : null
  // An empty name is passed over like a missing one; if no source has a name, the title does
  // without.
  const name = config?.name || progress?.name || getRemoteBridge()?.connection?.name
  return (
    <CancelOverlay
      title={name ? t('topbar.connecting.title', { name }) : t('topbar.connecting.titleUnnamed')}
      body={t(isAgain ? 'topbar.connecting.bodyAgain' : 'topbar.connecting.body')}
      note={progress ? describeConnectStage(progress.progress, t) : undefined}
      onCancel={() => cancel.mutate()}
      cancelPending={cancel.isPending || cancel.data === true}
      autoFocusCancel
    />
  )
}
