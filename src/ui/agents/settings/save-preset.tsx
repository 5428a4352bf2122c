/*
 * Shows a button that opens a dialog for saving the current settings as a preset, either under a
 * new name or over the current preset. Both ways run through one mutation around the `save` prop:
 * a string creates a preset, and undefined overwrites. Success shows a toast and closes the
 * dialog, while a failure shows a toast and leaves it open.
 */
import { useMutation } from '@tanstack/react-query'
import { Save } from 'lucide-react'
import { useId, useState, type FormEvent } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SavePresetProps } from './presets.ts'
import styles from './settings.module.css'

/** Keeps what is chosen now under a name, to be applied elsewhere. */
export function SavePresetButton(props: SavePresetProps) {
  const t = useTranslation()
  // The dialog is mounted only while this is true, so each opening starts with an empty name and a
  // fresh mutation.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <IconButton size="sm" variant="ghost" label={t('composer.settings.preset.save')} onClick={() => setOpen(true)}>
        <Save aria-hidden />
      </IconButton>
      {isOpen && <SavePresetDialog {...props} onClose={() => setOpen(false)} />}
    </>
  )
}

function SavePresetDialog({
  adapterName,
  current,
  isNameTaken,
  save,
  onClose,
}: SavePresetProps & { onClose: () => void }) {
  const t = useTranslation()
  // Ties the label to the input, and with a suffix ties the input to the message about a taken
  // name.
  const id = useId()
  const [name, setName] = useState('')
  // Tests the raw text, so even a lone space counts as unsaved work although it can't be saved.
  useUnsavedWork(name !== '')
  const { isPending, mutate } = useMutation({
    // Undefined is a real argument here, not a missing one: it selects the overwrite branch of
    // `save`. Only the button that needs `current` passes it.
    mutationFn: (given: string | undefined) => save(given),
    onSuccess() {
      toast.success({ title: t('composer.settings.preset.saved') })
      onClose()
    },
    // `onClose` isn't called here, so the typed name survives for another try.
    onError: (cause) => toast.error({ title: t('composer.settings.preset.saveFailed'), cause }),
  })
  // `buildSavePresetProps` compares trimmed, lower-cased names within one agent, so " Fast "
  // clashes with "fast", but not with a preset of another agent.
  const isTaken = isNameTaken(name)
  const canSave = name.trim() !== '' && !isTaken
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    // The save button is marked with `aria-disabled` only, which doesn't stop a form from being
    // submitted, so this check is what holds back an empty or taken name. The name goes out
    // untrimmed; `save` trims it.
    if (canSave) mutate(name)
  }
  // Always open while mounted: closing works by telling the parent, which then unmounts it.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{t('composer.settings.preset.save')}</DialogTitle>
          </DialogHeader>
          <label htmlFor={id} className={styles.field}>
            {t('composer.settings.preset.name')}
            <Input
              id={id}
              value={name}
              aria-invalid={isTaken}
              aria-describedby={isTaken ? `${id}-taken` : undefined}
              onChange={(event) => setName(event.target.value)}
            />
          </label>
          {isTaken && (
            <p id={`${id}-taken`} role="status">
              {t('composer.settings.preset.nameTaken', { agent: adapterName })}
            </p>
          )}
          <DialogFooter>
            {current && (
              <Button loading={isPending} onClick={() => mutate(undefined)}>
                {t('composer.settings.preset.overwrite', { name: current.name })}
              </Button>
            )}
            <Button type="submit" variant="primary" loading={isPending} aria-disabled={!canSave}>
              {t('composer.settings.preset.saveNew')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
