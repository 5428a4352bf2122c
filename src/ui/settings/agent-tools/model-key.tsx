/*
 * Lets a person enter, replace or remove the key of the model endpoint. The field starts empty and
 * shows by its placeholder that a key is stored. Typed keys and removal go through the same save,
 * so one indicator covers both.
 */
import { useId } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SaveIndicator } from '#ui/components/save-status/save-indicator.tsx'
import { useSaveStatus } from '#ui/components/save-status/use-save-status.ts'
import { ControlRow } from '#ui/components/settings/setting-field.tsx'
import { useModelStatus } from '#ui/work/git/sync-reads.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDraftField } from '../frame/setting-text.tsx'

/** The key of the model endpoint. It goes one way: no page ever gets it back. */
export function ModelKeyControl() {
  const t = useTranslation()
  const id = useId()
  const { app } = useBackendClient()
  const { data: status, refetch } = useModelStatus()
  const label = t('settings.modelKey.label')
  const save = useSaveStatus(
    async (key: string | null) => {
      await app.setModelKey(key)
      // Reads the status again so that the placeholder and the remove button match the new state
      // before the save counts as done.
      await refetch()
    },
    { label },
  )
  // A blank draft succeeds without a request, so emptying the field doesn't remove the key; the
  // button does that by sending null. " abc " is saved as "abc".
  const draft = useDraftField('', (typed) => typed.trim() === '' || save.run(typed.trim()))
  // False while the status is still unknown, so no remove button shows before a key is known to
  // exist.
  const hasKey = status?.hasKey === true
  return (
    <ControlRow
      label={label}
      htmlFor={id}
      help={t('settings.modelKey.help')}
      status={<SaveIndicator status={save.status} label={label} />}
    >
      <Input
        {...draft}
        id={id}
        type="password"
        autoComplete="off"
        placeholder={hasKey ? t('settings.modelKey.stored') : undefined}
      />
      {hasKey && (
        <Button size="sm" variant="quiet" onClick={() => void save.run(null)}>
          {t('settings.modelKey.remove')}
        </Button>
      )}
    </ControlRow>
  )
}
