/*
 * Lists the profiles that hosts hold, grouped by machine, and lets the person open or remove them.
 * A host without profiles gets no group. Opening is left to the shared hook, while removal goes
 * through a dialog that calls the host bridge and may have to ask twice. The first request is
 * never forced; if the host answers that the profile is in use, the same dialog shows by what, and
 * confirming again forces it.
 */
import { ExternalLink, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { HostProfiles, HostRemoval, OfferableHostProfile } from '#contract/desktop-channels/profiles.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { describeUse } from '#ui/remote/profiles/describe-use.ts'
import { useOpenHostProfile } from '#ui/remote/profiles/use-open-host-profile.ts'
import { ProfileAvatar } from './profile-avatar.tsx'
import { initialOf } from './profile-list.ts'
import styles from './profiles.module.css'

/** Profiles that the person's other computers have begun on hosts, and that none here uses. */
export const HostProfileGroups = ({ hosts }: { hosts: readonly HostProfiles[] }) =>
  hosts.filter(({ profiles }) => profiles.length > 0).map((host) => <HostProfileGroup key={host.id} host={host} />)

function HostProfileGroup({ host }: { host: HostProfiles }) {
  const t = useTranslation()
  // May be missing, in which case the rows have no open button but can still be removed.
  const open = useOpenHostProfile()
  /** The profile whose window was just opened, which takes a while to come up. */
  const [opened, setOpened] = useState<string | null>(null)
  // The profile that the removal dialog is about, or null when none is open. Closing unmounts the
  // dialog, so an in-use answer isn't carried over to the next removal.
  const [removed, setRemoved] = useState<OfferableHostProfile | null>(null)
  const { id: hostId, machine } = host
  const heading = t('profiles.hosts.heading', { machine })
  return (
    <section className={styles.host}>
      <h3>{heading}</h3>
      <ul aria-label={heading} className={styles.rows}>
        {host.profiles.map((profile) => {
          const name = profile.name ?? t('remote.profiles.unnamed')
          return (
            <li key={profile.id} className={styles.row}>
              <ProfileAvatar profile={{ color: profile.color, initial: initialOf(name) }} />
              <span className={styles.name}>{name}</span>
              <small>{describeUse(profile, t)}</small>
              {open && (
                <IconButton
                  size="xs"
                  label={t('profiles.hosts.openLabel', { name, machine })}
                  loading={opened === profile.id}
                  onClick={() => {
                    // Holds one id, so the spinner sits on the row pressed last. The finally below
                    // clears it whether opening succeeds or fails.
                    setOpened(profile.id)
                    void open({ hostId, serverId: profile.id, name, machine }).finally(() => setOpened(null))
                  }}
                >
                  <ExternalLink aria-hidden />
                </IconButton>
              )}
              <IconButton
                size="xs"
                label={t('profiles.hosts.remove', { name, machine })}
                onClick={() => setRemoved(profile)}
              >
                <Trash2 aria-hidden />
              </IconButton>
            </li>
          )
        })}
      </ul>
      {removed && <RemoveHostProfileDialog host={host} profile={removed} onClose={() => setRemoved(null)} />}
    </section>
  )
}

interface RemoveHostProfileDialogProps {
  host: HostProfiles
  profile: OfferableHostProfile
  onClose: () => void
}

/**
 * The one answer that needs a second decision, narrowed so that its counts and local profile can
 * be read without further checks.
 */
type HostProfileUse = Extract<HostRemoval, { status: 'in-use' }>

/**
 * The order of the tests matters. A profile of this computer is named first, whatever the counts
 * are. Then 0 sessions and 0 clients mean that the use is unknown, not that there is none. Only
 * after that are counts shown, such as 2 sessions and 1 client.
 */
function describeHostUse(t: Translator, { localProfile, sessions, clients }: HostProfileUse, machine: string): string {
  if (localProfile !== null) return t('profiles.hosts.usedHere', { name: localProfile })
  // A server that runs and doesn't answer counts as used, too.
  if (sessions + clients === 0) return t('remote.server.updateState.unknown', { name: machine })
  return t('profiles.hosts.inUse', { sessions, clients })
}

/** Removes what a host holds of a profile. When something uses that, the person decides again. */
function RemoveHostProfileDialog({ host: { id, machine }, profile, onClose }: RemoveHostProfileDialogProps) {
  const t = useTranslation()
  const [isRemoving, setRemoving] = useState(false)
  // Null until the host answers that the profile is in use. It drives the warning, the confirm
  // label and the force flag together, so the person never forces a removal without having seen
  // the reason.
  const [use, setUse] = useState<HostProfileUse | null>(null)
  const name = profile.name ?? t('remote.profiles.unnamed')
  async function remove(): Promise<void> {
    setRemoving(true)
    try {
      // False on the first confirmation, true once an in-use answer is on screen.
      const answer = await getHostBridge()?.profiles?.removeFromHost?.(id, profile.id, { force: use !== null })
      // A failure given as an answer is thrown, so that it ends in the same toast as a rejected
      // call.
      if (answer?.status === 'failed') throw new Error(answer.message)
      // The dialog stays open and is drawn again with the use as its warning.
      if (answer?.status === 'in-use') setUse(answer)
      else onClose()
    } catch (err) {
      // Neither closes the dialog nor clears the use, so the person can try again from the same
      // point.
      toast.error({ title: t('profiles.settings.deleteFailed', { name }), cause: err })
    } finally {
      // Runs after an in-use answer as well, so the second confirmation isn't left pending.
      setRemoving(false)
    }
  }
  return (
    <ConfirmDialog
      open
      destructive
      pending={isRemoving}
      title={t('profiles.hosts.removeQuestion', { name, machine })}
      description={t('profiles.hosts.removeNote', { machine })}
      warning={use === null ? t('common.cantUndo') : describeHostUse(t, use, machine)}
      confirmLabel={t(use ? 'profiles.hosts.removeAnyway' : 'profiles.remoteDelete.confirm')}
      onConfirm={() => void remove()}
      onClose={onClose}
    />
  )
}
