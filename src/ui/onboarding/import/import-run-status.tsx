/*
 * Reads the current import run and shows it as a chip that opens a popover with details, next to a
 * hidden live region for screen readers. Each render derives a text, a run id and an ended flag;
 * an effect passes them to an announcer, which decides when a text is due and hands it back
 * through `setSaid`. The live region is rendered even without a run, so it is already in the page
 * when its text changes.
 */
import { useEffect, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { TopBarShed, useIsShed } from '#ui/shell/frame/top-bar/shed.tsx'
import { useImportRun } from './import-queries.ts'
import { ImportRunPanel, ImportRunToneIcon } from './import-run-panel.tsx'
import { importAnnouncement, importChipText, importRunState } from './import-run-texts.ts'
import styles from './import.module.css'
import { createRunAnnouncer, pageTimers, type AnnouncerTimers } from './run-announcer.ts'

interface ImportRunStatusProps {
  /** The stage of a narrowing bar from which on the chip is an icon. */
  labelShedAt?: number
  timers?: AnnouncerTimers
}

/** Shows how far the import is, as long as there is one that the person hasn't dismissed. */
export function ImportRunStatus({ labelShedAt, timers = pageTimers }: ImportRunStatusProps) {
  const t = useTranslation()
  const { data } = useImportRun()
  const run = data && !data.dismissed ? data : null
  const isNarrow = useIsShed(labelShedAt)

  // The run id is kept with the text, so that a sentence about one run disappears as soon as
  // another run, or none, is current.
  const [said, setSaid] = useState<{ text: string; runId: string }>()
  // Made once per mount, because it remembers what it has heard. A later change of `timers` has no
  // effect.
  const [announcer] = useState(() => createRunAnnouncer(setSaid, timers))
  const text = run && importAnnouncement(t, run)
  const runId = run?.id ?? null
  const hasEnded = run !== null && run.state !== 'running'
  // Undefined data means that nothing is loaded yet. Hearing that as "no run" would make a run
  // that was already there sound like a new one.
  const isKnown = data !== undefined
  useEffect(() => {
    if (isKnown) announcer.hear({ text, runId, hasEnded })
  }, [announcer, isKnown, text, runId, hasEnded])
  // Unmounting cancels an announcement that is still waiting.
  useEffect(() => announcer.dispose, [announcer])

  const label = run && importChipText(t, run)
  return (
    <>
      <VisuallyHidden role="status" aria-live="polite">
        {said && said.runId === runId ? said.text : ''}
      </VisuallyHidden>
      {run && (
        <Popover>
          <PopoverTrigger asChild>
            <Button size="sm" variant="quiet" iconOnly={isNarrow} data-hit-area>
              <ImportRunToneIcon tone={importRunState(run)} />
              <TopBarShed at={labelShedAt}>{label}</TopBarShed>
            </Button>
          </PopoverTrigger>
          <PopoverContent align="end" aria-label={t('importRun.label')} className={styles.card}>
            <ImportRunPanel run={run} />
          </PopoverContent>
        </Popover>
      )}
    </>
  )
}
