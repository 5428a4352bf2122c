/*
 * Lists the WSL distributions that the remote targets query finds and saves the chosen one as a
 * connection. The choice is kept as a distribution name and looked up in the query's current
 * result at each render, so the radios, the submit button and the submit handler all work from the
 * same derived `machine`. The callbacks left in `ports` go to `useWizardSave`, which reports how
 * the save went.
 */
import { useState } from 'react'
import { RadioGroup, RadioOption } from '#ui/components/inputs/radio-groups.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { useRemoteTargets } from '#ui/work/machines/reads.ts'
import styles from '../remote-settings.module.css'
import { useWizardSave, type WizardPorts } from './use-wizard-save.ts'

export function AddWslDistribution({ onClose, saved: _saved, ...ports }: WizardPorts) {
  const t = useTranslation()
  const { data: found, isPending } = useRemoteTargets('wsl')
  const [chosen, setChosen] = useState<string>()
  const { save, isSaving } = useWizardSave(ports)
  // A lone distribution needs no click: with one found and `chosen` still undefined, `found[0]` is
  // used. With two, such as `Ubuntu` and `Debian`, `machine` stays undefined until one is picked.
  const machine =
    found?.find(({ configFragment }) => configFragment.wslDistro === chosen) ??
    (found?.length === 1 ? found[0] : undefined)

  return (
    <Subpage
      title={t('remote.wizard.wsl')}
      ancestors={[{ label: t('settings.page.remote-environments'), onSelect: onClose }]}
    >
      <SettingsSection id="add-wsl" title={t('remote.connectionFields.distro')}>
        <form
          className={styles.step}
          onSubmit={(event) => {
            event.preventDefault()
            if (!machine) return
            // The new id comes after the spread, so it wins over an id in the fragment and each
            // submit makes a separate connection. A save that fails resolves to false, so what is
            // logged here is an unexpected throw.
            logFailure('saving a distribution', save({ ...machine.configFragment, id: crypto.randomUUID() }))
          }}
        >
          {isPending && <LoadingStatus label={t('common.loading')} />}
          {found?.length === 0 && <p className={styles.empty}>{t('remote.wizard.wslMissing')}</p>}
          <RadioGroup aria-label={t('remote.connectionFields.distro')}>
            {found?.map(({ label, detail, configFragment: { wslDistro } }) => (
              <RadioOption
                key={label}
                name="distro"
                title={label}
                description={detail}
                checked={machine?.configFragment.wslDistro === wslDistro}
                onChange={() => setChosen(wslDistro)}
              />
            ))}
          </RadioGroup>
          <div className={styles.stepActions}>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary" disabled={!machine} loading={isSaving}>
              {t('common.add')}
            </Button>
          </div>
        </form>
      </SettingsSection>
    </Subpage>
  )
}
