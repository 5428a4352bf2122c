/*
 * Lists the profiles offered by one host and lets the given profile take over one of them. The
 * selected id is the dialog's own state, and confirming sends it to the bridge with the ids of the
 * profile and the host. Success closes the dialog; a failure shows a warning and keeps the
 * selection, so the person can try again.
 */
import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { HostChoice } from '#contract/desktop-channels/profiles.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { RadioList, RadioListOption } from '#ui/components/inputs/radio-groups.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogWarning,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { describeUse } from './describe-use.ts'

interface UseHostProfileDialogProps {
  /** The one that takes over a profile of the host. */
  profile: { id: string; name: string }
  /**
   * Its `machine` is what the texts show, while its `hostId` is what the bridge gets.
   */
  choice: HostChoice
  /**
   * Called on cancel, on dismissal and after a takeover that succeeded, but not after one that
   * failed.
   */
  onClose: () => void
}

/** Lets a profile go on with what another computer of the person has begun on a host. */
export function UseHostProfileDialog({ profile, choice, onClose }: UseHostProfileDialogProps) {
  const t = useTranslation()
  const { hostId, machine: host, profiles } = choice
  // Starts at the first profile and is read only on mount, so a later `choice` doesn't move the
  // selection. An empty list gives undefined, which disables the confirming button.
  const [serverId, setServerId] = useState(profiles[0]?.id)
  const takeOver = useMutation({
    // A method of the bridge and not a React hook, in spite of its prefix, so it may run in a
    // callback.
    mutationFn: async (chosen: string) => getHostBridge()?.profiles?.useHostProfile?.(profile.id, hostId, chosen),
    onSuccess: onClose,
  })
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t('remote.profiles.title', { host })}</DialogTitle>
          <DialogDescription>{t('remote.profiles.body', { host, name: profile.name })}</DialogDescription>
        </DialogHeader>
        <RadioList
          aria-label={t('remote.profiles.list', { host })}
          name="host-profile"
          value={serverId}
          onValueChange={setServerId}
        >
          {profiles.map((each) => (
            <RadioListOption
              key={each.id}
              value={each.id}
              title={each.name ?? t('remote.profiles.unnamed')}
              description={describeUse(each, t)}
            />
          ))}
        </RadioList>
        {takeOver.error && <DialogWarning>{errorMessage(takeOver.error)}</DialogWarning>}
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            variant="primary"
            loading={takeOver.isPending}
            disabled={serverId === undefined}
            onClick={() => serverId !== undefined && takeOver.mutate(serverId)}
          >
            {t('remote.profiles.use')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
