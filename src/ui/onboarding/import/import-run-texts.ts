/*
 * Turns the counters of an import run into translated texts for the chip, the summary and the
 * announcement. The chip and the announcement both branch on `importRunState`, which reduces the
 * raw state and the failures to one outcome, so the two agree on how a run went.
 */
import type { ImportRun } from '#common/onboarding/import.ts'
import type { Translator } from '#contract/messages/translator.ts'

export type ImportRunState = 'running' | 'clean' | 'failed' | 'stopped'

/** A failure is what the person can still do something about, so it counts more than a stop. */
export function importRunState({ state, failures }: ImportRun): ImportRunState {
  // Tested first, so a run that already has failures still counts as running until it ends.
  if (state === 'running') return 'running'
  if (failures.length > 0) return 'failed'
  return state === 'stopped' ? 'stopped' : 'clean'
}

/**
 * With 3 tasks and 2 automations this is 5. Resumed chats and skipped entries don't count.
 */
const importedIn = ({ tasksCreated, automationsAdded }: ImportRun) => tasksCreated + automationsAdded

export function importChipText(t: Translator, run: ImportRun): string {
  const { done, total, failures } = run
  const imported = importedIn(run)
  switch (importRunState(run)) {
    case 'running':
      return t('importRun.chip.running', { done, total })
    case 'failed':
      return t('importRun.chip.failed', { imported, failed: failures.length })
    case 'stopped':
      return t('importRun.chip.stopped', { done: imported, total })
    case 'clean':
      return t('importRun.chip.finished', { count: imported })
  }
}

export function importSummary(t: Translator, run: ImportRun): string {
  const { chatsResumed, skipped } = run
  // The tasks part stays even at 0, so the list is never empty. The others become `false` at 0 and
  // are filtered out: 3 tasks, 0 chats and 2 skipped give two parts.
  const parts = [
    t('importRun.summary.tasks', { count: run.tasksCreated }),
    chatsResumed > 0 && t('importRun.summary.chats', { count: chatsResumed }),
    skipped > 0 && t('importRun.summary.skipped', { count: skipped }),
  ]
  return new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(parts.filter((part) => part !== false))
}

export function importAnnouncement(t: Translator, run: ImportRun): string {
  const state = importRunState(run)
  if (state === 'running') return importChipText(t, run)
  if (state === 'stopped') return t('importRun.announce.stopped', { done: importedIn(run), total: run.total })
  const finished = t('importRun.announce.finished', { summary: importSummary(t, run) })
  if (state === 'clean') return finished
  // Just the failed outcome gets this far, so there is at least one title.
  const titles = run.failures.map(({ title }) => title).join(', ')
  return [finished, t('importRun.announce.failures', { count: run.failures.length, titles })].join('. ')
}
