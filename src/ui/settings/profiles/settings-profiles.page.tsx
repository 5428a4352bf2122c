/*
 * Lets people add, order, edit, open and delete the profiles of this computer, and shows those of
 * other machines and leftover servers below. The page reads one snapshot and derives its rows from
 * it, while changes go to the host bridge. No handler here edits the list itself, so rows change
 * when the snapshot does. The page holds which dialog is open and the single reorder guard that
 * its rows share; a row's edit form keeps its own drafts until they are saved.
 */
import { ArrowDown, ArrowUp, ExternalLink, Pencil, Plus, Trash2 } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import type { ProfileLook } from '#contract/desktop-channels/profiles.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { ColorChoice } from '#ui/components/inputs/color-choice.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useHostProfilesState } from '#ui/shell/hooks/use-host-profiles-state.ts'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import CreateProfileDialog from './add-profile.flow.tsx'
import { HostProfileGroups } from './host-profile-groups.tsx'
import { ProfileAvatar } from './profile-avatar.tsx'
import { listProfiles, type ListedProfile } from './profile-list.ts'
import { ServerCleanups } from './server-cleanups.tsx'
import { useOpenProfile } from './use-open-profile.ts'
import styles from './profiles.module.css'

export default function ProfilesSettingsPage() {
  const t = useTranslation()
  const section = useSettingsSections()
  const state = useHostProfilesState()
  const [isAdding, setAdding] = useState(false)
  // Called once for the page and not per row, so that its guard covers moves from different rows.
  const reorder = useProfileReorder()
  // The profile as it was listed when its delete button was pressed; while it is set, the dialog
  // is open.
  const [deleted, setDeleted] = useState<ListedProfile | null>(null)
  // A browser that was led here has none.
  if (!getHostBridge()?.profiles) return null
  // The bridge exists here, but its snapshot has not come yet.
  if (!state) return <LoadingStatus label={t('common.loading')} />
  const profiles = listProfiles(state, t)
  return (
    <SettingsSection
      {...section('profiles')}
      surface="plain"
      aside={
        <Button size="sm" variant="primary" onClick={() => setAdding(true)}>
          <Plus aria-hidden />
          {t('profiles.menu.add')}
        </Button>
      }
    >
      <ul aria-label={t('profiles.settings.title')} className={styles.rows}>
        {profiles.map((profile, index) => (
          <ProfileRow
            key={profile.id ?? 'default'}
            profile={profile}
            tint={profile.id === null ? state.defaultProfile.tint : (state.entries[index - 1]?.tint ?? false)}
            // The default one stays first.
            onMove={
              profile.id === null
                ? undefined
                : (direction) => {
                    // Index 0 is the default profile with a null id, and past the end there is no
                    // profile; the loose comparison catches both, so the row gets no move on that
                    // side. In default, A, B, C, moving B up (index 2) finds A: the anchor is
                    // before A, and the position is 1 of 3. Because the default takes index 0, the
                    // index is already a place counted from one among the others.
                    const neighbour = profiles[index + direction]
                    if (neighbour?.id == null) return undefined
                    const anchor = direction < 0 ? { before: neighbour.id } : { after: neighbour.id }
                    return () =>
                      void reorder.move({
                        id: profile.id!,
                        name: profile.name,
                        anchor,
                        position: index + direction,
                        count: profiles.length - 1,
                      })
                  }
            }
            onDelete={() => setDeleted(profile)}
          />
        ))}
      </ul>
      <HostProfileGroups hosts={state.hostProfiles} />
      <ServerCleanups cleanups={state.serverCleanups} />
      {isAdding && <CreateProfileDialog via="command" state={state} onClose={() => setAdding(false)} />}
      {deleted && (
        <DeleteProfileDialog
          profile={deleted}
          hasMachines={state.hostProfiles.length > 0}
          onClose={() => setDeleted(null)}
        />
      )}
    </SettingsSection>
  )
}

interface ProfileMove {
  /**
   * Never the default profile, which gets no onMove.
   */
  id: string
  name: string
  anchor: OrderAnchor
  /** Where the list shows it then, and among how many. */
  position: number
  /**
   * Leaves out the default profile, as position does.
   */
  count: number
}

/** One move at a time. Each answers whether it was stored. */
function useProfileReorder() {
  const t = useTranslation()
  // A ref and not state, because it changes at once: a second click that comes before the next
  // render is already turned away.
  const isBusy = useRef(false)
  return {
    async move({ id, name, anchor, position, count }: ProfileMove): Promise<boolean> {
      const bridge = getHostBridge()?.profiles
      // A move that is turned away ends quietly with false, without a toast or an announcement.
      if (!bridge?.reorder || isBusy.current) return false
      isBusy.current = true
      try {
        await bridge.reorder(id, anchor)
        // Spoken after the bridge has stored the order, so a failed move is never announced as
        // done.
        announceText(t('profiles.settings.announceMoved', { name, position, count }))
        return true
      } catch (err) {
        toast.error({ title: t('profiles.settings.reorderFailed'), cause: err })
        return false
      } finally {
        // Runs after success and failure alike; without it, one failed move would block every
        // later one while the page is open.
        isBusy.current = false
      }
    },
  }
}

interface ProfileRowProps {
  profile: ListedProfile
  /** The profile's windows wear its colour. */
  tint: boolean
  /** Answers what moves it, where there is a neighbour on that side. */
  onMove: ((direction: -1 | 1) => (() => void) | undefined) | undefined
  /**
   * Opens the question and deletes nothing yet.
   */
  onDelete: () => void
}

function ProfileRow({ profile, tint, onMove, onDelete }: ProfileRowProps) {
  const t = useTranslation()
  const open = useOpenProfile()
  // These decide what the row offers. The window's own profile gets neither an open nor a delete
  // button. The default one can't be deleted either, and its row leaves out the running hint,
  // since it is listed as running at all times.
  const { id, name, running, isCurrent } = profile
  // Asked on each render, so both answers fit the present order. The default row has no onMove and
  // gets two undefined values, which hides the buttons; a sole other profile ends the same way,
  // having no neighbour to pass.
  const [up, down] = [onMove?.(-1), onMove?.(1)]
  return (
    <li className={styles.row}>
      <ProfileAvatar profile={profile} />
      <span className={styles.name}>{name}</span>
      <small>{isCurrent ? t('profiles.menu.thisWindow') : running && id !== null && t('profiles.menu.running')}</small>
      {/* At the end of its way, the focus stays on the button that led there. */}
      {(up || down) && (
        <>
          <IconButton size="xs" label={t('profiles.settings.moveUp', { name })} aria-disabled={!up} onClick={up}>
            <ArrowUp aria-hidden />
          </IconButton>
          <IconButton size="xs" label={t('profiles.settings.moveDown', { name })} aria-disabled={!down} onClick={down}>
            <ArrowDown aria-hidden />
          </IconButton>
        </>
      )}
      {!isCurrent && (
        <IconButton size="xs" label={t('profiles.menu.open', { name })} onClick={() => void open(id)}>
          <ExternalLink aria-hidden />
        </IconButton>
      )}
      <ProfileEditPopover profile={profile} tint={tint} />
      {id !== null && !isCurrent && (
        <IconButton size="xs" label={t('profiles.settings.delete', { name })} onClick={onDelete}>
          <Trash2 aria-hidden />
        </IconButton>
      )}
    </li>
  )
}

/**
 * Holds the open state itself, so that the form can close the popover after saving.
 */
function ProfileEditPopover({ profile, tint }: Pick<ProfileRowProps, 'profile' | 'tint'>) {
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton size="xs" label={t('profiles.settings.edit', { name: profile.name })}>
          <Pencil aria-hidden />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={t('profiles.settings.edit', { name: profile.name })}>
        <ProfileForm profile={profile} tint={tint} onClose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

/**
 * Edits drafts of name, colour and tint that start from the profile's values. The props stay the
 * measure of what has changed: worn is the stored tint, and tint is the draft.
 */
function ProfileForm({
  profile,
  tint: worn,
  onClose,
}: Pick<ProfileRowProps, 'profile' | 'tint'> & { onClose: () => void }) {
  const t = useTranslation()
  const nameId = useId()
  const [name, setName] = useState(profile.name)
  const [color, setColor] = useState(profile.color)
  const [tint, setTint] = useState(worn)
  const [problem, setProblem] = useState<string>()
  async function save(): Promise<void> {
    // Carries changed fields alone, as spreading false adds nothing. With the name "Work" stored
    // and " Work " typed, the trimmed texts agree and no name is sent. The colour is compared and
    // not tested for truth, so going back to null counts as a change.
    const patch: Partial<ProfileLook> = {
      ...(name.trim() !== profile.name && { name: name.trim() }),
      ...(color !== profile.color && { color }),
      ...(tint !== worn && { tint }),
    }
    try {
      // With nothing changed, the bridge is not called and the form just closes.
      if (Object.keys(patch).length > 0) await getHostBridge()?.profiles?.update?.(profile.id, patch)
      onClose()
    } catch (err) {
      // The form stays open with its drafts, and the reason appears at the name field, whichever
      // field was changed.
      setProblem(errorMessage(err))
    }
  }
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load a page.
        event.preventDefault()
        // The same rule as for the save button: a name of nothing but spaces is not stored.
        if (name.trim()) void save()
      }}
    >
      <Field label={t('profiles.name')} htmlFor={nameId} message={problem ? { tone: 'error', text: problem } : null}>
        <Input
          id={nameId}
          value={name}
          onFocus={({ target }) => target.select()}
          onChange={({ target }) => setName(target.value)}
        />
      </Field>
      <ColorChoice
        aria-label={t('profiles.color')}
        value={color}
        noneLabel={t('profiles.noColor')}
        onChange={setColor}
      />
      <LabelledCheckbox
        className={styles.check}
        size="sm"
        checked={tint}
        onCheckedChange={setTint}
        label={t('profiles.tint')}
      />
      <Button type="submit" variant="primary" size="sm" disabled={!name.trim()}>
        {t('common.save')}
      </Button>
    </form>
  )
}

interface DeleteProfileDialogProps {
  profile: ListedProfile
  /** Profiles of this computer have servers on others. */
  hasMachines: boolean
  /**
   * Called on cancelling and after a successful deletion.
   */
  onClose: () => void
}

/**
 * The page mounts this anew for each question, so the choice to delete folders starts unticked
 * every time. Ticking it also brings up the note on servers, if there are other machines.
 */
function DeleteProfileDialog({ profile: { id, name }, hasMachines, onClose }: DeleteProfileDialogProps) {
  const t = useTranslation()
  const [deleteFolders, setDeleteFolders] = useState(false)
  const [isDeleting, setDeleting] = useState(false)
  async function remove(): Promise<void> {
    setDeleting(true)
    try {
      // The id can't be null here, because rows offer deletion for profiles with an id alone; a
      // new caller has to keep to that.
      await getHostBridge()?.profiles?.delete?.(id!, { deleteFolders })
      onClose()
    } catch (err) {
      toast.error({ title: t('profiles.settings.deleteFailed', { name }), cause: err })
      // Reset on failure alone, so that the person can try again or leave; after success, onClose
      // has already taken the dialog away.
      setDeleting(false)
    }
  }
  return (
    <ConfirmDialog
      open
      destructive
      pending={isDeleting}
      title={t('profiles.settings.deleteQuestion', { name })}
      description={
        <span className={styles.form}>
          {t('profiles.settings.deleteNote')}
          <LabelledCheckbox
            className={styles.check}
            size="sm"
            checked={deleteFolders}
            onCheckedChange={setDeleteFolders}
            label={t('profiles.settings.deleteFolders')}
          />
          {deleteFolders && hasMachines && t('profiles.deleteServers')}
        </span>
      }
      warning={t('common.cantUndo')}
      confirmLabel={t('profiles.remoteDelete.confirm')}
      onConfirm={() => void remove()}
      onClose={onClose}
    />
  )
}
