/*
 * Asks for a name, a color and a starting point, then creates a profile through the host bridge
 * and opens it. The form keeps its fields in local state, while the profiles to copy from come out
 * of the snapshot with which the flow was opened. On success the dialog closes before the new
 * profile is opened. On failure it stays, with the fields as they were and the message at the
 * name.
 */
import { useId, useState } from 'react'
import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { ColorChoice } from '#ui/components/inputs/color-choice.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { listProfiles } from './profile-list.ts'
import { useOpenProfile } from './use-open-profile.ts'

/**
 * The choice to copy nothing. It can't clash with a profile, since the values from keyOf begin
 * with "copy ".
 */
const empty = 'empty'
/**
 * A profile's id may be null, which a select value can't be. Null gives "copy " with nothing after
 * it, and "abc" gives "copy abc".
 */
const keyOf = (id: string | null) => `copy ${id ?? ''}`

/** Makes a profile with a data folder of its own, and opens it. */
export default function CreateProfileDialog({ state, onClose }: FlowProps['add-profile']) {
  const t = useTranslation()
  const [nameId, fromId] = [useId(), useId()]
  // The flow's state is cast without a check, so whoever opens this flow has to pass a
  // ProfilesSnapshot.
  const snapshot = state as ProfilesSnapshot
  const profiles = listProfiles(snapshot, t)
  const open = useOpenProfile()
  const [name, setName] = useState('')
  // Counts untrimmed text: a name of spaces alone is unsaved work, though isReady below doesn't
  // accept it.
  useUnsavedWork(name !== '')
  const [color, setColor] = useState<string | null>(null)
  // Copying the current profile is the choice at the start.
  const [from, setFrom] = useState(keyOf(snapshot.current))
  const [problem, setProblem] = useState<string>()
  const [isCreating, setCreating] = useState(false)
  const isReady = name.trim() !== ''

  // Clears the last problem first, so that an old message doesn't stand beside a new attempt. Only
  // the failing path resets isCreating, as success closes the dialog.
  async function create(): Promise<void> {
    setCreating(true)
    setProblem(undefined)
    // No profile has the key "empty", so that choice finds nothing and the request below asks for
    // an empty profile. The test is on the found profile and not on its id, because a null id is a
    // valid source.
    const source = profiles.find(({ id }) => keyOf(id) === from)
    try {
      const created = await getHostBridge()?.profiles?.create?.({
        name: name.trim(),
        color,
        from: source ? { kind: 'copy', profileId: source.id } : { kind: 'empty' },
      })
      onClose()
      // Without a bridge that can create profiles there is no result, and nothing is opened.
      if (created) await open(created.id)
    } catch (err) {
      // Shown at the name field with focus set, whichever step failed.
      setProblem(errorMessage(err))
      setCreating(false)
    }
  }

  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent>
        <form
          onSubmit={(event) => {
            // Keeps the browser from submitting the form itself, which would reload the page.
            event.preventDefault()
            if (isReady) void create()
          }}
        >
          <DialogHeader>
            <DialogTitle>{t('profiles.create.title')}</DialogTitle>
            <DialogDescription>{t('profiles.create.description')}</DialogDescription>
          </DialogHeader>
          <Field
            label={t('profiles.name')}
            htmlFor={nameId}
            message={problem ? { tone: 'error', text: problem, focus: true } : null}
          >
            {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the person came to write it */}
            <Input id={nameId} autoFocus value={name} onChange={({ target }) => setName(target.value)} />
          </Field>
          <Field label={t('profiles.color')}>
            <ColorChoice
              aria-label={t('profiles.color')}
              value={color}
              noneLabel={t('profiles.noColor')}
              onChange={setColor}
            />
          </Field>
          <Field label={t('profiles.create.from')} htmlFor={fromId} help={t('profiles.create.fromHelp')}>
            <Select value={from} onValueChange={setFrom}>
              <SelectTrigger id={fromId}>
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {profiles.map((profile) => (
                  <SelectItem key={keyOf(profile.id)} value={keyOf(profile.id)}>
                    {t('profiles.create.copyOf', { name: profile.name })}
                  </SelectItem>
                ))}
                <SelectItem value={empty}>{t('profiles.create.empty')}</SelectItem>
              </SelectContent>
            </Select>
          </Field>
          <DialogFooter>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary" disabled={!isReady} loading={isCreating}>
              {t('profiles.create.confirm')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
