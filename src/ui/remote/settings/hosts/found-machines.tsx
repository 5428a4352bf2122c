/*
 * Lists the WSL and SSH machines that were found and saves one as a connection at a click. Both
 * searches have to finish before anything is shown, and WSL machines come first. Adding gives the
 * machine's config fragment a fresh id, stores it and passes that id to the parent, but only once
 * storing has succeeded.
 */
import { Plus } from 'lucide-react'
import type { FoundMachine } from '#common/remote/remote-bridge.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSaveConnection } from '#ui/remote/data/actions.ts'
import { useRemoteTargets } from '#ui/work/machines/reads.ts'
import styles from '../remote-settings.module.css'

/**
 * Stands in for a search that ended without data, so that one such search doesn't hide what the
 * other found.
 */
const nothing: readonly FoundMachine[] = []

/** Machines that could be saved with a click. `onSaved` is told the id of the new connection. */
export function FoundMachines({ onSaved }: { onSaved: (id: string) => void }) {
  const t = useTranslation()
  const ssh = useRemoteTargets('ssh')
  const wsl = useRemoteTargets('wsl')
  const save = useSaveConnection()
  // Waiting for both keeps the empty message from showing while one search is still under way.
  if (ssh.isPending || wsl.isPending) return <LoadingStatus label={t('common.loading')} />
  const found = [...(wsl.data ?? nothing), ...(ssh.data ?? nothing)]
  if (found.length === 0) return <p className={styles.empty}>{t('remote.hosts.noneFound')}</p>

  const add = ({ configFragment }: FoundMachine) => {
    // The id is made here and not taken from the answer, so the same value can be stored and then
    // given to onSaved.
    const config = { ...configFragment, id: crypto.randomUUID() }
    save.mutate(config, { onSuccess: () => onSaved(config.id) })
  }
  return (
    <ul aria-label={t('settings.remoteEnvironments.found')} className={styles.rows}>
      {found.map((machine) => {
        // The same name can turn up among both kinds of machine, so the key of the row also has
        // the type in it.
        const { name } = machine.configFragment
        return (
          <li key={`${machine.type} ${name}`} className={styles.row}>
            <span className={styles.opener}>
              <span className={styles.name}>{name}</span>
              <span className={styles.address}>
                {[machine.label === name ? '' : machine.label, machine.detail].filter(Boolean).join(' · ')}
              </span>
            </span>
            <Button
              size="sm"
              aria-label={t('remote.hosts.addFound', { name })}
              disabled={save.isPending}
              onClick={() => add(machine)}
            >
              <Plus aria-hidden />
              {t('common.add')}
            </Button>
          </li>
        )
      })}
    </ul>
  )
}
