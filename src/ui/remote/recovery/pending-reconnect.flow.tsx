/*
 * Fills a window that has no machine to show with the reason and the ways on: connect again, work
 * on this computer, or open the host's settings. The pending reconnect and the saved connections
 * together give the state, which picks the texts, while the connect mutation and the reported
 * progress decide between the waiting view and the buttons. A failure of an attempt made here
 * takes the place of the detail that the window came with. Leaving first moves the router off the
 * lost machine's address and then tells the owner through onLeave.
 */
import { useRouter } from '@tanstack/react-router'
import { useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { WindowCover } from '#ui/shell/hosts/window-overlays.tsx'
import { useOpenTargetHere } from '../data/actions.ts'
import { describeConnectFailure, isGivenUp } from '../data/connect-failures.ts'
import { describeConnectStage } from '../data/connect-stages.ts'
import { useSavedConnections } from '#ui/work/machines/reads.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { useConnectProgress } from '../data/window-values.ts'
import { remoteEnvironmentsHostRoute } from '../switch/switch-rows.ts'
import { connectFlowGate, connectFlowState } from './connect-flow.ts'
import { RecoveryHostChip } from './recovery-host-chip.tsx'
import styles from './recovery.module.css'

/** What a window shows that has lost its machine, or could not come back to it. */
export default function PendingReconnectScreen({ pending, onLeave }: FlowProps['pending-reconnect']) {
  const t = useTranslation()
  const router = useRouter()
  const { data: saved, isPending: isReading } = useSavedConnections()
  const connect = useOpenTargetHere()
  const progress = useConnectProgress()
  const [cancelledHere, setCancelledHere] = useState(false)
  // Before the saved hosts are read, each host would look removed and the screen would briefly say
  // so. A bridge that can't read them skips the wait, as the answer would not come from there.
  if (isReading && getRemoteBridge()?.getSaved)
    return (
      <WindowCover title={t('remote.recovery.reading')} slot="recovery-screen">
        {null}
      </WindowCover>
    )

  const config = saved?.find(({ id }) => id === pending.configId)
  // With no list at all the host counts as not saved: the state is 'unsaved' if the pending
  // reconnect has a name, else 'dangling'.
  const state = connectFlowState(pending, { saved: saved ?? [] })
  const name = config?.name || pending.name || t('remote.chip.remoteName')
  // An attempt that was given up is no failure to tell, so the screen falls back to the detail it
  // came with.
  const failure = connect.error && !isGivenUp(connect.error) ? connect.error : undefined
  const shown = { type: config?.type ?? ('ssh' as const), name, wslDistro: config?.wslDistro }
  // The detail is wrapped in an Error so that both sources go through the same description. One of
  // blanks only counts as none, and the body text of the state is shown instead.
  const told = failure ?? (pending.detail?.trim() ? new Error(pending.detail) : undefined)
  const presented = told && describeConnectFailure(shown, told, t)
  const offersSettings = connectFlowGate({
    targetResolved: config !== undefined,
    // The dialog of SSH's questions lies over this screen.
    passwordOpen: false,
    cancelledHere,
    latestFailure: failure?.message,
    detail: pending.detail,
    state,
  })
  // The second half covers a connect for this window that the mutation here doesn't know of, for
  // instance one begun before the screen was mounted.
  const isConnecting = connect.isPending || progress?.ownWindow === true

  function start() {
    if (!config) return
    // A new attempt forgets the earlier cancel; otherwise connectFlowGate would go on hiding the
    // way to the settings after a real failure.
    setCancelledHere(false)
    connect.mutate({ config, postConnectRoute: pending.postConnectRoute, prompts: { mayAsk: true } })
  }
  function cancel() {
    // Set without waiting for the bridge, so the settings are withheld however the cancelled
    // attempt ends.
    setCancelledHere(true)
    logFailure('cancelling a connect', Promise.resolve(getRemoteBridge()?.cancelConnect?.()))
  }
  async function leave(href?: string) {
    // Else it would follow when another window has the host again, and come back to that with the next start.
    logFailure('leaving a host', Promise.resolve(getRemoteBridge()?.disconnect?.()))
    // The window's address is a place on the machine that it lost.
    await router.navigate({ to: '/dashboard', replace: true })
    // Comes after the awaited navigation, so that the page under this screen is already the
    // dashboard when the screen goes. The settings open last, on top of that page.
    onLeave()
    if (href) await openSettingsPlace(router, { href })
  }
  const title = isConnecting ? t('topbar.connecting.title', { name }) : t(`remote.recovery.${state}.title`, { name })
  return (
    <WindowCover title={title} slot="recovery-screen">
      {config && <RecoveryHostChip name={name} type={config.type} />}
      {isConnecting ? (
        <LoadingStatus
          label={progress ? describeConnectStage(progress.progress, t) : t('remote.chip.status.connecting')}
        />
      ) : (
        <>
          {presented ? (
            <p role="alert">{presented.detail ?? presented.headline}</p>
          ) : (
            <p>{t(`remote.recovery.${state}.body`, { name })}</p>
          )}
        </>
      )}
      <div className={styles.actions}>
        {isConnecting ? (
          <Button onClick={cancel}>{t('common.cancel')}</Button>
        ) : (
          <>
            {config && (
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- the window has nothing else
              <Button variant="primary" autoFocus onClick={start}>
                {t(state === 'stopped' ? 'remote.recovery.startAndConnect' : 'remote.recovery.connect')}
              </Button>
            )}
            <Button onClick={() => void leave()}>{t('remote.recovery.workHere')}</Button>
            {offersSettings && (
              <Button variant="ghost" onClick={() => void leave(remoteEnvironmentsHostRoute(pending.configId))}>
                {t('remote.recovery.settings')}
              </Button>
            )}
          </>
        )}
      </div>
    </WindowCover>
  )
}
