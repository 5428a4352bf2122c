/*
 * Offers the colour of a host and the switch that mutes its notifications. It keeps no state of
 * its own: both controls show the config and report a change as a patch, which the parent must
 * store for it to become visible.
 */
import { useId } from 'react'
import { isAccentColor, type ConnectionConfig, type ConnectionDisplayPatch } from '#common/remote/connection-config.ts'
import { ColorChoice } from '#ui/components/inputs/color-choice.tsx'
import { ControlRow } from '#ui/components/settings/setting-field.tsx'
import { SwitchRow } from '#ui/components/settings/switch-row.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface HostDisplayProps {
  /**
   * Both may be missing, which shows as no colour and as not muted.
   */
  config: Pick<ConnectionConfig, 'accent' | 'notificationsMuted'>
  /** The host's name. */
  host: string
  /**
   * A patch holds just the field that changed. For the accent, null stands for none, and a value
   * that isAccentColor rejects becomes null as well.
   */
  onChange: (patch: ConnectionDisplayPatch) => void
}

/** How this computer shows a host, and what it says of it. */
export function HostDisplay({ config: { accent, notificationsMuted = false }, host, onChange }: HostDisplayProps) {
  const t = useTranslation()
  const id = useId()
  return (
    <>
      <ControlRow
        label={t('remote.hostColor.label')}
        htmlFor={id}
        help={t('remote.hostColor.help', { host })}
        layout="stack"
      >
        <ColorChoice
          aria-label={t('remote.hostColor.groupLabel', { host })}
          value={accent ?? null}
          noneLabel={t('remote.hostColor.none')}
          onChange={(color) => onChange({ accent: isAccentColor(color) ? color : null })}
        />
      </ControlRow>
      <SwitchRow
        label={t('remote.hostNotifications.mute')}
        description={t('remote.hostNotifications.muteHelp', { host })}
        checked={notificationsMuted}
        onCheckedChange={(muted) => onChange({ notificationsMuted: muted })}
      />
    </>
  )
}
