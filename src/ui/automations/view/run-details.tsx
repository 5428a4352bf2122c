/*
 * Shows one run in full: its status, source, times, the reason it ended as it did, and the actions
 * for it. The shared actions come from useRunActions, while stopping from the wait card and
 * changing the folder have mutations of their own here, because their controls show a pending
 * state. A run that waits gets the card with its obstacles in place of a reason.
 */
import { X } from 'lucide-react'
import type { AiTrigger } from '#common/automations/automation.ts'
import { LaunchWaitCard } from '#ui/agents/launch-wait/launch-wait-card.tsx'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { taskAction } from '#ui/work/tasks/task-action.ts'
import styles from '../automations.module.css'
import { automationName } from '../data/triggers.ts'
import { triggerInputFromSaved } from '../editor/trigger-input.ts'
import type { AutomationRunRow } from '../runs/run-sections.ts'
import { runReason, runRowStatus, runTitle } from '../runs/run-status.ts'
import { useRunActions } from './run-actions.ts'

interface RunDetailsProps {
  row: AutomationRunRow
  /**
   * Undefined when no trigger is known for the run. The header then uses a general title, and the
   * folder button is left out, as it needs a trigger to update.
   */
  trigger: AiTrigger | undefined
  onClose: () => void
}

/**
 * The two skip codes for which the panel offers to choose another folder. Any other code, or none,
 * hides that button.
 */
const isMissingPlace = (code: string | undefined) => code === 'root-folder-missing' || code === 'no-local-clone'

/**
 * Changes the saved trigger, not just this run: the trigger is turned back into its input form
 * with the new folder and sent as an update.
 */
const useFolderChange = taskAction(
  'automations.actions.failed',
  ({ aiTriggers }, { trigger, folder }: { trigger: AiTrigger; folder: string }) =>
    aiTriggers.updateTrigger(trigger.id, triggerInputFromSaved(trigger, folder)),
)

/**
 * Does the same backend call as the stop action in the list, but as a mutation, whose isPending
 * tells LaunchWaitCard that stopping is under way.
 */
const useStopRun = taskAction('automations.actions.failed', ({ aiTriggers }, runId: string) =>
  aiTriggers.stopRun(runId),
)

/** What became of one run, and what can be done about it. */
export function RunDetails({ row, trigger, onClose }: RunDetailsProps) {
  const t = useTranslation()
  // The footer turns this list around, so pin, which is first in the row's menu, comes last here.
  // Open gets the primary look wherever it lands.
  const actionsOf = useRunActions()
  const picker = useDirectoryPicker()
  const changeFolder = useFolderChange()
  const stopRun = useStopRun()
  const { entry } = row
  const format = new Intl.DateTimeFormat(t.locale, { dateStyle: 'medium', timeStyle: 'short' })
  // Entries without a time are skipped when rendering. A run that was claimed but has no start
  // time shows the claim time as its start.
  const times = [
    ['automations.run.created', entry.createdAt],
    ['automations.run.started', entry.startedAt ?? entry.claimedAt],
    ['automations.run.finished', entry.finishedAt],
  ] as const
  const { sourceUrl, failureReason, failureCode } = entry
  // After its code, a machine that could not act on the run has told what exactly was missing.
  const missing = failureCode && failureReason?.slice(`${failureCode}: `.length)
  // The text from runReason wins, and the rest of failureReason is the fallback. With the code
  // "no-local-clone", 14 characters plus the colon and space are cut, so "no-local-clone: abc"
  // leaves "abc". If nothing is left, the empty string hides the reason row.
  const reason = entry.waitsFor ? undefined : (runReason(t, entry) ?? missing)
  return (
    <section aria-label={t('automations.run.details')} className={styles.details}>
      <header className={styles.detailsHeader}>
        <h2>{trigger ? automationName(trigger) : t('automations.tree.others')}</h2>
        <IconButton label={t('common.close')} onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <p>{runRowStatus(t, row).label}</p>
      <dl className={styles.facts}>
        <dt>{t('automations.run.source')}</dt>
        <dd>
          {sourceUrl ? (
            <Button variant="plain" onClick={() => openExternalAddress(sourceUrl)}>
              {runTitle(t, entry)}
            </Button>
          ) : (
            runTitle(t, entry)
          )}
        </dd>
        {times.map(
          ([key, time]) =>
            time && (
              <div key={key}>
                <dt>{t(key)}</dt>
                <dd>{format.format(new Date(time))}</dd>
              </div>
            ),
        )}
        {reason && (
          <>
            <dt>{t('automations.run.reason')}</dt>
            <dd className={styles.failure}>{reason}</dd>
          </>
        )}
      </dl>
      {entry.waitsFor && (
        <LaunchWaitCard
          title={t('automations.run.waits')}
          obstacles={entry.waitsFor}
          stopping={stopRun.isPending}
          onStop={() => stopRun.mutate(entry.runId)}
        />
      )}
      <div className={styles.detailsActions}>
        {actionsOf(row)
          .toReversed()
          .map(({ id, label, run }) => (
            <Button key={id} size="sm" variant={id === 'open' ? 'primary' : 'secondary'} onClick={run}>
              {label}
            </Button>
          ))}
        {trigger && isMissingPlace(entry.skippedHere) && (
          <Button
            size="sm"
            loading={changeFolder.isPending}
            onClick={async () => {
              // The picker opens at the trigger's current folder. Without a chosen folder, nothing
              // is saved.
              const folder = await picker.pick({ defaultPath: trigger.rootFolder })
              if (folder) changeFolder.mutate({ trigger, folder })
            }}
          >
            {t('automations.run.chooseFolder')}
          </Button>
        )}
      </div>
    </section>
  )
}
