/*
 * Lists the automations as groups that open and close, each with its menu, a note on a failed
 * check and its runs. The rows come ready grouped from `buckets.byTrigger`, and those without a
 * known automation form a last group of their own. Which groups are flipped or shown in full is
 * remembered here by key, while the selected run and the check under way belong to the parent.
 */
import { ChevronRight, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import type { AiTrigger } from '#common/automations/automation.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { InlineTag } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { automationSourceText } from '#ui/session/transcript/requests/origins/automation-text.ts'
import styles from '../automations.module.css'
import { successStatus } from '../data/check-trigger.ts'
import { automationName } from '../data/triggers.ts'
import { usePinnedRuns } from '../runs/kept-runs.ts'
import type { AutomationRunRow, RunBuckets } from '../runs/run-sections.ts'
import { AutomationMenu } from './automation-menu.tsx'
import { RunRow } from './run-row.tsx'

/** How many rows a group shows that doesn't show all. */
const fewRows = 5

/**
 * `delete` tells whether the key was there, so one call both removes it and decides whether to add
 * it. The result is a new set, since React would take the same set, changed in place, for no
 * change.
 */
const toggled = (keys: ReadonlySet<string>, key: string): Set<string> => {
  const next = new Set(keys)
  if (!next.delete(key)) next.add(key)
  return next
}

/** Without a run, nothing else would tell that an automation no longer finds its work. */
const failedCheckAt = ({ enabled, lastRun, lastRunStatus }: AiTrigger): number | undefined =>
  enabled && lastRun !== undefined && lastRunStatus !== undefined && lastRunStatus !== successStatus
    ? Date.parse(lastRun)
    : undefined

function failedCheckText(t: Translator, trigger: AiTrigger, now: number): string {
  // May only be called once `failedCheckAt` has given a time for this trigger, as the `!` relies
  // on that.
  const age = formatAge(t, failedCheckAt(trigger)!, now)
  const { lastRunError: reason } = trigger
  return reason ? t('automations.tree.checkFailedBecause', { age, reason }) : t('automations.tree.checkFailed', { age })
}

interface AutomationTreeProps {
  triggers: readonly AiTrigger[]
  buckets: RunBuckets
  now: number
  selectedRunId: string | null
  /**
   * The automation that is being checked now, or null. Its group shows the spinner, and any id
   * here disables the check in every menu.
   */
  checkingId: string | null
  onSelect: (runId: string) => void
  onCheck: (trigger: AiTrigger) => void
  onEdit: (trigger: AiTrigger) => void
}

/** The automations, each with its runs. */
export function AutomationTree(props: AutomationTreeProps) {
  const { triggers, buckets, now, selectedRunId, checkingId, onSelect, onCheck, onEdit } = props
  const t = useTranslation()
  const { isPinned } = usePinnedRuns()
  // Holds the groups that the person has switched away from their default, not those that are
  // open. A group that nobody has touched thus follows its default when runs arrive or the
  // automation is paused.
  const [flipped, setFlipped] = useState<ReadonlySet<string>>(new Set())
  // The groups that show all their rows and not only the first few.
  const [whole, setWhole] = useState<ReadonlySet<string>>(new Set())
  const isOrphaned = (buckets.byTrigger.get('') ?? []).length > 0

  const sourceOf = (trigger: AiTrigger) =>
    automationSourceText(t, trigger, {
      // A schedule has no provider to name, so only the others are looked up in `providerNames`.
      providerName: () => (trigger.provider === 'schedule' ? '' : providerNames[trigger.provider]),
    })

  // A plain function and not a component, so it must not call hooks. What a group remembers is
  // kept in the sets above under `key`, which is the automation's id, or the empty text for the
  // group of the others.
  function renderGroup(key: string, name: string, trigger?: AiTrigger) {
    const rows = buckets.byTrigger.get(key) ?? []
    // Automations that need the person stand above all groups.
    const elsewhere = trigger ? buckets.needsYou.filter(({ entry }) => entry.triggerId === key).length : 0
    // By default a group is open if it has rows or its automation is enabled, and a flip reverses
    // that. A paused automation without runs starts closed: false !== false is false. After a
    // click it is false !== true, so it opens.
    const isOpen = (rows.length > 0 || trigger?.enabled === true) !== flipped.has(key)
    // Pinned rows move to the front before the cut, so a pin keeps an old run among the five. The
    // sort is stable and leaves the order otherwise as it was. When all rows are shown, nothing
    // has to be moved and they keep the order of the bucket.
    const shown = whole.has(key)
      ? rows
      : rows.toSorted((a, b) => Number(isPinned(b.entry)) - Number(isPinned(a.entry))).slice(0, fewRows)
    // With 8 rows this is 3, the number on the button. With 5 or fewer it is 0 or negative, and
    // there is no button. It stays positive while all rows are shown, so that the button can then
    // offer to show fewer.
    const hidden = rows.length - fewRows
    return (
      <li key={key} className={styles.group}>
        <div className={styles.groupHeader}>
          <button
            type="button"
            aria-expanded={isOpen}
            className={styles.groupButton}
            onClick={() => setFlipped(toggled(flipped, key))}
          >
            <ChevronRight aria-hidden className={iconClass(undefined, styles.chevron)} />
            <span className={styles.groupName}>{name}</span>
            {trigger?.enabled === false && <InlineTag>{t('automations.list.paused')}</InlineTag>}
            {rows.length + elsewhere > 0 && <span className={styles.count}>{rows.length + elsewhere}</span>}
            {trigger && <span className={styles.runDetail}>{sourceOf(trigger)}</span>}
          </button>
          {checkingId === key && (
            <span role="status" className={styles.checking}>
              <Spinner /> {t('automations.actions.checking')}
            </span>
          )}
          {trigger && (
            <AutomationMenu trigger={trigger} isChecking={checkingId !== null} onCheck={onCheck} onEdit={onEdit} />
          )}
        </div>
        {trigger && failedCheckAt(trigger) !== undefined && (
          <p className={styles.failedCheck}>
            <TriangleAlert aria-hidden className={iconClass()} />
            <span>{failedCheckText(t, trigger, now)}</span>
          </p>
        )}
        {isOpen && rows.length === 0 && (
          <p className={styles.groupEmpty}>
            {elsewhere > 0 ? t('automations.tree.runsElsewhere', { count: elsewhere }) : t('automations.tree.noRuns')}
          </p>
        )}
        {isOpen && rows.length > 0 && (
          <ul aria-label={name} className={styles.groupRuns}>
            {shown.map((row: AutomationRunRow) => (
              <RunRow
                key={row.entry.runId}
                row={row}
                now={now}
                isSelected={row.entry.runId === selectedRunId}
                onSelect={onSelect}
              />
            ))}
          </ul>
        )}
        {isOpen && hidden > 0 && (
          <Button variant="ghost" size="xs" className={styles.more} onClick={() => setWhole(toggled(whole, key))}>
            {whole.has(key) ? t('automations.tree.showFewer') : t('automations.tree.showEarlier', { count: hidden })}
          </Button>
        )}
      </li>
    )
  }
  // The groups keep the order of `triggers`, and runs without a known automation come last.
  return (
    <ul aria-label={t('automations.title')} className={styles.tree}>
      {triggers.map((trigger) => renderGroup(trigger.id, automationName(trigger), trigger))}
      {isOrphaned && renderGroup('', t('automations.tree.others'))}
    </ul>
  )
}
