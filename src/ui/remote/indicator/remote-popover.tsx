/*
 * Draws the inside of the machine popover: the host that the window shows, a connect that goes on
 * or has failed, the machines to switch to, and a footer that leads to the settings. Both
 * connection states come in as props, while the parts fetch port forwards, running work and switch
 * rows through hooks of their own. Updating or stopping a server can end work on the host, so both
 * go through a question first. Choosing a host, opening the settings and confirming a stop each
 * close the popover before they act.
 */
import { useRouter } from '@tanstack/react-router'
import { ArrowUpRight, CircleStop, LogOut, RotateCw } from 'lucide-react'
import { useState, type MouseEvent } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import type { WindowConnectionState } from '#common/remote/window-connection-state.ts'
import type { HostChoice } from '#contract/desktop-channels/profiles.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ShortcutLabel } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { PopoverManageFooter } from '#ui/components/primitives/popover/manage-footer.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { describeRestartConsequence, useServerRunningWork } from '#ui/shell/updates/running-work.ts'
import { ConnectionTypeIcon } from '../chip/host-chip.tsx'
import { useServerActionInFlight, useStopOwnServer } from '../data/actions.ts'
import type { WindowConnectState } from '../data/connect-state.ts'
import { describeConnectStage } from '../data/connect-stages.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { usePortForwards } from '../data/window-values.ts'
import { useHostProfileChoices } from '../profiles/host-profile-choices.ts'
import { UseHostProfileDialog } from '../profiles/use-host-profile-dialog.tsx'
import { useConfirmedServerUpdate } from '../server/confirmed-update.tsx'
import { StopServerDialog } from '../server/server-dialogs.tsx'
import { describeAddress, hostName } from '../settings/hosts/describe-host.ts'
import type { SwitchRow } from '../switch/switch-rows.ts'
import { useRemoteSwitch } from '../switch/use-remote-switch.ts'
import { appOlderBodyKeys, useAppUpdateCheck } from './app-update.ts'
import { hasOtherBuild, isAppOlder } from './host-versions.ts'
import {
  ErrorLine,
  LatencyChip,
  NewWindowClickHint,
  PortForwardSummary,
  SwitchNeedsLocalWindow,
  VersionRow,
} from './popover-parts.tsx'
import styles from './indicator.module.css'

interface RemotePopoverProps {
  /**
   * Null leaves out the part about the window's own host, even in a window of another machine.
   */
  state: WindowConnectionState | null
  connectState: WindowConnectState
  onClose: () => void
  /**
   * Undefined when the settings page for hosts does not exist, and the footer is then left out.
   */
  onManage: (() => void) | undefined
}

export default function RemotePopover({ state, connectState, onClose, onManage }: RemotePopoverProps) {
  const t = useTranslation()
  const isHostWindow = getHostBridge()?.bindingKind === 'remote'
  // Only a window of another machine has a host of its own to describe, so a config in any other
  // state is passed over.
  const config = isHostWindow ? state?.config : undefined
  return (
    <>
      <div className={styles.parts}>
        {config && state && (
          <OwnHost config={config} state={state} isConnecting={connectState.state === 'connecting'} onClose={onClose} />
        )}
        <ConnectLine connectState={connectState} isHostWindow={isHostWindow} />
        <Hosts onClose={onClose} />
      </div>
      {onManage && (
        <PopoverManageFooter
          label={t('settings.remoteEnvironments.manage')}
          hint={<ShortcutLabel shortcut="open-remote-connections">{null}</ShortcutLabel>}
          onManage={onManage}
        />
      )}
    </>
  )
}

interface OwnHostProps {
  /**
   * Taken out of `state` by the caller, which has already checked that it is there.
   */
  config: ConnectionConfig
  state: WindowConnectionState
  /** The line below tells the step. */
  isConnecting: boolean
  onClose: () => void
}

/** The machine that the window shows. */
function OwnHost({ config, state, isConnecting, onClose }: OwnHostProps) {
  const t = useTranslation()
  const router = useRouter()
  const forwards = usePortForwards()
  const name = hostName(config)
  // The delay is drawn only while connected, and the comparison with null lets a delay of 0
  // through. The address follows the status only where it differs from the name, so that a host
  // called by its address is not named twice. Kinds of connection whose `hostAccess` is 'none' get
  // no button to stop the server.
  const { phase, rtt } = state
  return (
    <section aria-label={name} className={styles.host}>
      <header className={styles.hostHead}>
        <ConnectionTypeIcon type={config.type} size="md" />
        <div className={styles.hostWords}>
          <strong>{name}</strong>
          <TruncationTooltip content={describeAddress(config)}>
            <small>
              {t(`remote.chip.status.${phase}`)}
              {describeAddress(config) !== name && ` · ${describeAddress(config)}`}
            </small>
          </TruncationTooltip>
        </div>
        {rtt !== null && phase === 'connected' && <LatencyChip rtt={rtt} hostName={name} />}
        {connectionKinds[config.type].hostAccess !== 'none' && (
          <StopOwnServer current={name} config={config} onClose={onClose} />
        )}
      </header>
      <ServerBuild config={config} name={name} state={state} isConnecting={isConnecting} />
      <PortForwardSummary
        forwards={forwards}
        onClick={() => {
          // Going to another page does not change the popover's open state, so it is closed here.
          onClose()
          void openSettingsPlace(router, { href: '/settings/remote-environments' })
        }}
      />
    </section>
  )
}

/** Which build runs on the host, and the way to this application's. */
function ServerBuild({ config, name, state, isConnecting }: Omit<OwnHostProps, 'onClose'> & { name: string }) {
  const t = useTranslation()
  // `request` only raises the question. Its dialog is the `update.dialog` drawn at the end of this
  // part, and without that element nobody could confirm.
  const update = useConfirmedServerUpdate()
  const appUpdate = useAppUpdateCheck()
  const action = useServerActionInFlight(config.id)
  const isOlder = isAppOlder(state)
  const hasOther = hasOtherBuild(state)
  // Asked for only when the sentence about an update will be shown. The notice for an older
  // application does not use it, and the flag stands in for a condition because a hook can't be
  // called conditionally.
  const work = useServerRunningWork(hasOther && !isOlder)
  // Stays empty while the running work is not known, and the text below then says so and does not
  // claim that nothing would stop.
  const consequence = work && describeRestartConsequence(work)
  // A running action takes the place of the versions and buttons, so no second one can be started
  // from here. During a connect even its label is dropped, because the line below already tells
  // the step.
  if (action)
    return isConnecting ? null : <LoadingStatus label={t(`remote.popover.action.${action}`, { host: name })} />
  // With the same build on both sides and an application that is not older, there is nothing to
  // tell or to offer.
  if (!hasOther && !isOlder) return null
  const { buildIds } = state
  // Covers both halves of a request, finding out what would stop and the update itself, so the
  // button shows as loading throughout.
  const isBusy = update.isChecking || update.isUpdating
  // Two builds such as 0.1.0+3f2a9c1b and 0.1.0+77b0d2aa give two version rows, and without a
  // daemon build the rows are left out. An older application is told to update itself first:
  // 'ready' offers the restart, 'idle' and 'up-to-date' offer a check, and 'unavailable' has
  // neither text nor button. Replacing the server is then the quieter choice and has to be asked
  // for with `replaceWithThisBuild`. In the other case the update of the server is the main
  // button.
  return (
    <>
      {buildIds?.daemon && (
        <div className={styles.versions}>
          <VersionRow label={t('remote.popover.serverVersion')} version={buildIds.daemon} />
          <VersionRow label={t('remote.popover.appVersion')} version={buildIds.available} />
        </div>
      )}
      {isOlder ? (
        <NoticeCard tone="warning" icon={ArrowUpRight} title={t('remote.popover.appOlderTitle', { host: name })}>
          {appUpdate.phase !== 'unavailable' && <p>{t(appOlderBodyKeys[appUpdate.phase])}</p>}
          <div className={styles.noticeActions}>
            {appUpdate.phase === 'ready' && (
              <Button size="sm" onClick={appUpdate.restart}>
                {t('update.installAndRestart')}
              </Button>
            )}
            {(appUpdate.phase === 'idle' || appUpdate.phase === 'up-to-date') && (
              <Button size="sm" onClick={appUpdate.check}>
                {t('update.checkForUpdates')}
              </Button>
            )}
            {hasOther && (
              <Button
                size="sm"
                variant="ghost"
                loading={isBusy}
                onClick={() =>
                  logFailure('asking what a replacement stops', update.request(config, { replaceWithThisBuild: true }))
                }
              >
                {t('remote.server.replace')}
              </Button>
            )}
          </div>
        </NoticeCard>
      ) : (
        <div className={styles.update}>
          <p>
            {consequence
              ? t(`remote.popover.updateState.${consequence.key}`, { count: consequence.count })
              : t('remote.popover.updateState.unknown')}
          </p>
          <Button
            size="sm"
            variant="primary"
            loading={isBusy}
            onClick={() => logFailure('asking what an update stops', update.request(config))}
          >
            <RotateCw aria-hidden />
            {t('remote.server.update')}
          </Button>
        </div>
      )}
      {update.dialog}
    </>
  )
}

/**
 * The icon only opens the question; nothing is sent to the host before the dialog is confirmed.
 */
function StopOwnServer({
  current,
  config,
  onClose,
}: {
  current: string
  config: ConnectionConfig
  onClose: () => void
}) {
  const t = useTranslation()
  const [isAsking, setAsking] = useState(false)
  const stop = useStopOwnServer()
  // Looked up from the moment the question opens. The dialog therefore begins with work that is
  // not known and changes its words when the answer comes, such as from "not known" to a warning
  // about open terminals.
  const work = useServerRunningWork(isAsking)
  return (
    <>
      <IconButton
        size="sm"
        variant="destructive-ghost"
        label={t('remote.server.stopNamed', { host: current })}
        loading={stop.isPending}
        onClick={() => setAsking(true)}
      >
        <CircleStop aria-hidden />
      </IconButton>
      <StopServerDialog
        open={isAsking}
        configName={current}
        work={work}
        extraNote={t('remote.server.stopOwnDisconnectsOthers', { host: current })}
        onClose={() => setAsking(false)}
        onConfirm={() => {
          // All three calls run in the same press. React takes the popover away only afterwards,
          // so this part is still mounted when `mutate` is called.
          setAsking(false)
          onClose()
          stop.mutate({ config })
        }}
      />
    </>
  )
}

/** A connect that goes on, or has failed. */
function ConnectLine({ connectState, isHostWindow }: { connectState: WindowConnectState; isHostWindow: boolean }) {
  const t = useTranslation()
  // A bridge without this call leaves the progress line without a cancel button.
  const cancel = getRemoteBridge()?.cancelConnect
  if (connectState.state === 'idle') return null
  if (connectState.state === 'connecting') {
    // Null between the start of a connect and its first reported stage, which the general word for
    // connecting covers.
    const { progress } = connectState
    return (
      <div className={styles.connecting}>
        <LoadingStatus label={progress ? describeConnectStage(progress, t) : t('remote.chip.status.connecting')} />
        {cancel && (
          <Button size="sm" variant="ghost" onClick={() => logFailure('cancelling a connect', cancel())}>
            {t('common.cancel')}
          </Button>
        )}
      </div>
    )
  }
  // Idle and connecting have returned above, so only the failed state is left, and it is the one
  // that carries a headline and the config of the host.
  const { headline, detail, config } = connectState
  // What another host asks is asked only in windows of this computer.
  const openHere = isHostWindow ? getHostBridge()?.protocol?.openOnThisComputer : undefined
  // The way over to this computer appears only in a window of another machine whose bridge can
  // open one. Everywhere else the error stands alone.
  return (
    <>
      <ErrorLine headline={headline} detail={detail} />
      {openHere && (
        <SwitchNeedsLocalWindow
          id="switch-needs-local-window"
          hostName={config.name}
          onOpenLocalWindow={() => logFailure('opening a window of this computer', openHere('orvane://settings'))}
        />
      )}
    </>
  )
}

function Hosts({ onClose }: { onClose: () => void }) {
  const t = useTranslation()
  const { rows, switchTo, switchToLocal } = useRemoteSwitch()
  // Asks about each listed host, but the offer appears only under a row whose id is in the map. In
  // a list of c1 and c2 where only c1 has profiles to go on with, there is one such button.
  const { profile, byConfigId } = useHostProfileChoices(rows.map(({ config }) => config))
  // Keeps the choice itself and not the id of its host, so an open dialog holds on to what was
  // picked even if the map changes meanwhile.
  const [choice, setChoice] = useState<HostChoice | null>(null)
  // With neither a host to go to nor a way back to this computer, the heading would stand over an
  // empty list.
  if (rows.length === 0 && !switchToLocal) return null
  // Binds the row first and reads the keys at the press. Meta or Control asks for a new window:
  // Control on Laboratory calls `switchTo` with `newWindow: true`. The popover is closed before
  // the switch, so a failure that comes later can't rely on this list being open.
  const choose = (row: SwitchRow) => (event: MouseEvent) => {
    onClose()
    switchTo(row, { newWindow: event.metaKey || event.ctrlKey })
  }
  // The offer of a profile does not call `onClose`, because its dialog is drawn inside this
  // section and would go away with the popover. A row is marked as open in a window by comparing
  // with null, so an id of 0 counts too.
  return (
    <section className={styles.hosts}>
      <h3>{t('remote.popover.switchTo')}</h3>
      <ul>
        {switchToLocal && (
          <li>
            <Button variant="ghost" className={styles.hostRow} onClick={switchToLocal}>
              <ConnectionTypeIcon type="local" />
              <span>{t('remote.chip.thisComputer')}</span>
              <LogOut aria-hidden />
            </Button>
          </li>
        )}
        {rows.map((row) => (
          <li key={row.config.id}>
            <Button variant="ghost" className={styles.hostRow} onClick={choose(row)}>
              <ConnectionTypeIcon type={row.config.type} />
              <span>{hostName(row.config)}</span>
              {row.openWindowId !== null && <small>{t('remote.popover.openInWindow')}</small>}
            </Button>
            {byConfigId.has(row.config.id) && (
              <Button
                size="sm"
                variant="ghost"
                className={styles.hostProfiles}
                aria-description={hostName(row.config)}
                onClick={() => setChoice(byConfigId.get(row.config.id) ?? null)}
              >
                {t('remote.profiles.offer')}
              </Button>
            )}
          </li>
        ))}
      </ul>
      {rows.length > 0 && <NewWindowClickHint />}
      {choice && profile && <UseHostProfileDialog profile={profile} choice={choice} onClose={() => setChoice(null)} />}
    </section>
  )
}
