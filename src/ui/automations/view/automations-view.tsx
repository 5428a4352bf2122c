/*
 * Puts the automations page together: it loads the automations and the bucketed runs, and shows
 * them as a tree, by time or as metrics. The chosen view, the selected run and the automation
 * being edited are kept here, so the lists, the details and the editor only report back through
 * callbacks. A check is also started here, as its progress is shown in the tree and its outcome as
 * a toast.
 */
import { Plus, TriangleAlert, Zap } from 'lucide-react'
import { useState } from 'react'
import type { AiTrigger } from '#common/automations/automation.ts'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { EmptyCard } from '#ui/insights/parts/parts.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import styles from '../automations.module.css'
import type { CheckOutcome } from '../data/check-trigger.ts'
import { automationName, useAiTriggers, useCheckTriggerNow, useRunBuckets } from '../data/triggers.ts'
import { TriggerEditor } from '../editor/trigger-editor.tsx'
import { useShareRunsOfBrowser } from '../runs/kept-runs.ts'
import { runSections, type AutomationRunRow, type RunSection } from '../runs/run-sections.ts'
import { AutomationTree } from './automation-tree.tsx'
import { AutomationMetricsPanel } from './metrics.tsx'
import { RunDetails } from './run-details.tsx'
import { RunRow } from './run-row.tsx'

/**
 * Each value is also the last part of the message key for its label, so a new view needs a text as
 * well.
 */
const views = ['tree', 'time', 'metrics'] as const

/**
 * From the outcome of a check to the last part of its message key.
 */
const outcomeTexts = {
  'new-activity': 'newActivity',
  'nothing-new': 'nothingNew',
  skipped: 'skipped',
  failed: 'failed',
} as const

/** What starts agents by itself, what it started, and what of that needs the person. */
export function AutomationsView() {
  const t = useTranslation()
  const { data: triggers, error, refetch } = useAiTriggers()
  // The metrics count the plain `runs`, while the tree and the time view draw from `buckets`.
  const { runs, buckets, now } = useRunBuckets({ active: true })
  const [view, setView] = useState<(typeof views)[number]>('tree')
  const [selectedRunId, setSelectedRunId] = useState<string | null>(null)
  // Null keeps the editor closed, `new` opens it without a saved automation, and a trigger opens
  // it for that one.
  const [edited, setEdited] = useState<AiTrigger | 'new' | null>(null)
  // While a check is pending, its `variables` are the id it was started with, which tells the tree
  // where to show the spinner.
  const check = useCheckTriggerNow()
  // Has to stay above the early returns below, as React needs the same hooks in the same order on
  // each render.
  useShareRunsOfBrowser()

  // Only without any data does loading or an error take the whole page. If automations are there,
  // a later error leaves them in view.
  if (!triggers) {
    if (!error) return <LoadingStatus label={t('common.loading')} />
    return (
      <EmptyCard icon={TriangleAlert} tone="danger" title={t('automations.failed')} hint={error.message}>
        <Button onClick={() => void refetch()}>{t('automations.retry')}</Button>
      </EmptyCard>
    )
  }
  // Undefined for a run without an automation or with one that is gone; its row then gets no name.
  const nameOf = (id: string | undefined) => {
    const trigger = triggers.find((each) => each.id === id)
    return trigger && automationName(trigger)
  }
  // Taken from the sections, because `byTrigger` leaves out the rows that need the person.
  const allRows = runSections.flatMap((section) => buckets[section])
  // Looked up anew on each render, so the details follow the run as it changes. They disappear if
  // its row is no longer there, for example because a newer failure now stands for it.
  const selected = allRows.find(({ entry }) => entry.runId === selectedRunId)
  // Selecting the same run again closes its details.
  const select = (runId: string) => setSelectedRunId(runId === selectedRunId ? null : runId)
  const onCheck = (trigger: AiTrigger) =>
    check.mutate(trigger.id, {
      // A check that ran and failed still arrives here, with the outcome `failed`. `onError` is
      // for a request that itself didn't get through.
      onSuccess: ({ outcome }) => tellOutcome(automationName(trigger), outcome),
      onError: (err) => reportTaskFailure('automations.actions.failed', err),
    })

  function tellOutcome(name: string, outcome: CheckOutcome): void {
    // A check may come back without an outcome, which has a text of its own.
    const title = t(`automations.check.${outcome ? outcomeTexts[outcome] : 'unknown'}`, { name })
    if (outcome === 'failed') toast.error({ title })
    else toast.info({ title })
  }
  // An empty section gives false, for which React draws nothing, so no heading stands alone.
  const renderSection = (section: RunSection, rows: readonly AutomationRunRow[]) =>
    rows.length > 0 && (
      <section key={section} data-section={section} aria-label={t(`automations.section.${section}`)}>
        <h2 className={styles.heading}>{t(`automations.section.${section}`)}</h2>
        <ul className={styles.runs}>
          {rows.map((row) => (
            <RunRow
              key={row.entry.runId}
              row={row}
              automationName={nameOf(row.entry.triggerId)}
              now={now}
              isSelected={row.entry.runId === selectedRunId}
              onSelect={select}
            />
          ))}
        </ul>
      </section>
    )
  // Runs can outlive their automation, so the page counts as empty only if there are neither
  // automations nor rows.
  const isEmpty = triggers.length === 0 && allRows.length === 0
  // Shown in the header or, on an empty page, in the card, but never in both.
  const add = (
    <Button variant="primary" size="sm" onClick={() => setEdited('new')}>
      <Plus aria-hidden className={iconClass()} />
      {t('automations.new')}
    </Button>
  )
  // The tree view puts the section of runs that need the person above the tree, since the groups
  // don't contain them. The time view shows all sections in the order of `runSections`. The
  // details stand beside either list, but not beside the metrics.
  return (
    <div className={styles.view}>
      <div className={styles.content}>
        <header className={styles.header}>
          <h1>{t('automations.title')}</h1>
          {!isEmpty && (
            <>
              <SegmentedControl
                aria-label={t('automations.view.label')}
                value={view}
                options={views.map((value) => ({ value, label: t(`automations.view.${value}`) }))}
                onChange={setView}
              />
              {add}
            </>
          )}
        </header>
        {isEmpty ? (
          <EmptyCard icon={Zap} title={t('automations.empty.title')} hint={t('automations.empty.hint')}>
            {add}
          </EmptyCard>
        ) : view === 'metrics' ? (
          <AutomationMetricsPanel {...{ runs, triggers, now }} />
        ) : (
          <div className={styles.split}>
            <div className={styles.lists}>
              {view === 'time' ? (
                runSections.map((section) => renderSection(section, buckets[section]))
              ) : (
                <>
                  {renderSection('needsYou', buckets.needsYou)}
                  <AutomationTree
                    {...{ triggers, buckets, now, selectedRunId, onCheck }}
                    checkingId={check.isPending ? check.variables : null}
                    onSelect={select}
                    onEdit={setEdited}
                  />
                </>
              )}
              {view === 'time' && allRows.length === 0 && (
                <p className={styles.hint}>{t('automations.section.none')}</p>
              )}
            </div>
            {selected && (
              <RunDetails
                row={selected}
                trigger={triggers.find(({ id }) => id === selected.entry.triggerId)}
                onClose={() => setSelectedRunId(null)}
              />
            )}
          </div>
        )}
      </div>
      {edited && <TriggerEditor saved={edited === 'new' ? undefined : edited} onClose={() => setEdited(null)} />}
    </div>
  )
}
