/*
 * Puts a button into the top bar that names the window's machine, with a popover whose code is
 * loaded separately. The connection state and the state of a connect begun from this window are
 * read once here and given to both, so that button and popover agree. Whether the window belongs
 * to another machine decides the name, the icon, the phase assumed at first and whether saved
 * hosts are read. A new failure opens the popover by itself.
 */
import { useRouter } from '@tanstack/react-router'
import { Suspense, useState } from 'react'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { ShortcutLabel } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { isReconnectPending, useAppCommand } from '#ui/shell/commands/app-command.ts'
import { TopBarShed } from '#ui/shell/frame/top-bar/shed.tsx'
import { RemoteChipIcon } from '../chip/host-chip.tsx'
import { describeConnectStage } from '../data/connect-stages.ts'
import { useWindowConnectState } from '../data/connect-state.ts'
import { useSavedConnections } from '#ui/work/machines/reads.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { useWindowConnectionState } from '../data/window-values.ts'
import { hasServerUpdate } from './host-versions.ts'
import { RemoteIndicatorButton } from './indicator-button.tsx'
import styles from './indicator.module.css'

/**
 * Rendered inside a Suspense without a fallback, so the popover stays empty until this module has
 * arrived.
 */
const RemotePopover = trackLazyResidency(() => import('./remote-popover.tsx'), 'default', 'remote-popover')
const shortcut = 'open-remote-connections'

/** Names the machine that the window shows, and leads to the others. */
function RemoteIndicator() {
  const t = useTranslation()
  const router = useRouter()
  const [isOpen, setOpen] = useState(false)
  const state = useWindowConnectionState()
  const connectState = useWindowConnectState()
  // A failure is known by its `at`, not by its words, so the same error counts as new when it
  // comes with another number.
  const failedAt = connectState.state === 'error' ? connectState.at : undefined
  const [toldFailure, setToldFailure] = useState<number>()
  const isCovered = usePageValue(isReconnectPending)
  // The cover over the window has gone, and nothing else says why. The recovery screen does.
  if (failedAt !== toldFailure) {
    // Set while rendering, which React allows because the comparison above stops the next pass. It
    // is recorded under a cover too, so a failure that the recovery screen has told does not open
    // the popover later.
    setToldFailure(failedAt)
    if (failedAt !== undefined && !isCovered) setOpen(true)
  }
  const isHostWindow = getHostBridge()?.bindingKind === 'remote'
  // A window of another machine does not ask for the saved hosts, and `saved` is then the empty
  // list.
  const { data: saved = [] } = useSavedConnections(!isHostWindow)
  const isPageThere = usePages().has('settings-remote-environments')
  const manage = () => {
    setOpen(false)
    void openSettingsPlace(router, { href: '/settings/remote-environments' })
  }
  // On this computer without a saved host there is nothing to lead to, so the button appears only
  // while a connect goes on or has failed.
  const isShown = isHostWindow || saved.length > 0 || connectState.state !== 'idle'
  // Pressed again, it leads on to the settings of all hosts.
  useAppCommand(shortcut, () => (isShown && !isOpen ? setOpen(true) : manage()), {
    enabled: getRemoteBridge()?.getState !== undefined && isPageThere,
  })
  // Has to stay below the hooks, which React needs in the same number and order on each render.
  if (!isShown || !getRemoteBridge()) return null

  const config = isHostWindow ? state?.config : undefined
  // `||` passes over an empty name as well as a missing one. Null in a window of this computer
  // leaves the icon alone in the button, while `label` still has words for the tip.
  const name = isHostWindow ? config?.name || getRemoteBridge()?.connection?.name || t('remote.chip.remoteName') : null
  const label = name ?? t('remote.chip.thisComputer')
  // Before the first state arrives, a window of another machine counts as connected and one of
  // this computer as disconnected.
  const phase = state?.phase ?? (isHostWindow ? 'connected' : 'disconnected')
  // Of a window that is being opened from here; where this one connects, a cover says it.
  const { state: now, progress } = { progress: null, ...connectState }
  // Undefined unless a connect goes on, and the name then takes its place again. Before the first
  // progress there is only the general word for connecting.
  const step =
    now === 'connecting'
      ? progress
        ? describeConnectStage(progress, t)
        : t('remote.chip.status.connecting')
      : undefined
  // A connect that goes on or has failed outranks the phase: a window of this computer that is
  // opening a host says connecting, not disconnected.
  const statusKey = connectState.state === 'idle' ? phase : connectState.state
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <Tooltip>
        <TooltipTrigger asChild>
          <PopoverTrigger asChild>
            <RemoteIndicatorButton
              tip={{ label: `${label}. ${t(`remote.chip.status.${statusKey}`)}`, shortcut }}
              phase={phase}
              effectiveStatus={connectState}
              updateAvailable={hasServerUpdate(state)}
              accent={config?.accent}
              isHostWindow={isHostWindow}
              content={
                <>
                  <RemoteChipIcon
                    type={isHostWindow ? (config?.type ?? 'ssh') : 'local'}
                    connected={isHostWindow && phase === 'connected'}
                    onFill={isHostWindow && !config?.accent}
                  />
                  {(step ?? name) && (
                    <TopBarShed at={2}>
                      <span className={styles.name}>{step ?? name}</span>
                    </TopBarShed>
                  )}
                </>
              }
            />
          </PopoverTrigger>
        </TooltipTrigger>
        <TooltipContent>
          <ShortcutLabel shortcut={shortcut}>{label}</ShortcutLabel>
        </TooltipContent>
      </Tooltip>
      <PopoverContent align="end" aria-label={t('remote.popover.title')} className={styles.popover}>
        <Suspense>
          <RemotePopover
            state={state}
            connectState={connectState}
            onClose={() => setOpen(false)}
            onManage={isPageThere ? manage : undefined}
          />
        </Suspense>
      </PopoverContent>
    </Popover>
  )
}

export default { side: 'end', order: 30, Component: RemoteIndicator } satisfies TopBarSlot
