/*
 * Edits the name and distribution of a saved WSL connection. Both fields start from the config and
 * live in local state, and comparing them with the config tells whether there is something to
 * save. The submitted form and the save reported through useFieldEdits share one function, which
 * resolves to true or false and doesn't reject when storing fails. The distributions on offer come
 * from the machines found, less those that other connections use.
 */
import { useId, useState } from 'react'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSaveConnection } from '#ui/remote/data/actions.ts'
import { useRemoteTargets } from '#ui/work/machines/reads.ts'
import styles from '../remote-settings.module.css'
import type { ConnectionFieldsProps } from './ssh-fields.tsx'
import { UnsavedChangesBar } from './unsaved-changes-bar.tsx'
import { useFieldEdits } from './use-field-edits.ts'

/** The fields of a WSL connection. Only distributions are offered to which no other saved connection leads. */
export function WslFields({ config, saved, disabled, onEdits }: ConnectionFieldsProps) {
  const t = useTranslation()
  const id = useId()
  // A connection without a distribution is treated as '', which the list below leaves out as a
  // choice.
  const { wslDistro: current = '' } = config
  const [name, setName] = useState(config.name)
  const [distro, setDistro] = useState(current)
  // Until the search has an answer the list is empty, and the current distribution is the only
  // candidate.
  const { data: found = [] } = useRemoteTargets('wsl')
  const store = useSaveConnection()
  const dirty = name !== config.name || distro !== current
  // This connection is left out by its id, or its own distribution would count as taken and vanish
  // from the list.
  const taken = saved.filter((other) => other.id !== config.id).map(({ wslDistro }) => wslDistro)
  // The current one comes first and stays on offer even if the search doesn't find it. It is
  // usually found as well, so the Set below removes the double: 'Ubuntu', 'Ubuntu', 'Debian' gives
  // two items.
  const distros = [current, ...found.map(({ configFragment }) => configFragment.wslDistro ?? '')]
  // Spreading the config keeps the fields that this form doesn't show. A name of blanks falls back
  // to the distribution, so '  ' with 'Ubuntu' is stored as 'Ubuntu'.
  const save = () =>
    store.mutateAsync({ ...config, name: name.trim() || distro, wslDistro: distro }).then(
      () => true,
      // The person was told.
      () => false,
    )
  useFieldEdits(onEdits, { dirty, save })
  return (
    <form
      className={styles.fields}
      onSubmit={(event) => {
        event.preventDefault()
        if (dirty) logFailure('saving a distribution', save())
      }}
    >
      <Field label={t('remote.connectionFields.name')} htmlFor={`${id}-name`}>
        <Input id={`${id}-name`} value={name} disabled={disabled} onChange={({ target }) => setName(target.value)} />
      </Field>
      <Field label={t('remote.connectionFields.distro')} htmlFor={`${id}-distro`}>
        <Select value={distro} disabled={disabled} onValueChange={setDistro}>
          <SelectTrigger id={`${id}-distro`}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {[...new Set(distros)]
              .filter((each) => each !== '' && !taken.includes(each))
              .map((each) => (
                <SelectItem key={each} value={each}>
                  {each}
                </SelectItem>
              ))}
          </SelectContent>
        </Select>
      </Field>
      <UnsavedChangesBar
        dirty={dirty}
        canSave
        isSaving={store.isPending}
        note={t('remote.connectionFields.unsaved')}
        onDiscard={() => {
          // Both states were only seeded from the config, so each has to be set back by hand.
          setName(config.name)
          setDistro(current)
        }}
      />
    </form>
  )
}
