/*
 * Lets the person choose workspaces from other apps and starts one import for all of them. The
 * choice is kept by source id through `useKeptChoice`, so it outlasts the step; each
 * `SourceToImport` reads its own workspaces and hands back a whole new set of keys. With at least
 * one key chosen, the main button starts the import and leads on once that call succeeds; with
 * none it just leads on.
 */
import { useMutation } from '@tanstack/react-query'
import type { ImportRequest, ImportSourceInfo } from '#common/onboarding/import.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useImportSources, useImportWorkspaces, useStartImportRun } from '../import/import-queries.ts'
import { ImportSourcePanel } from '../import/import-source-panel.tsx'
import { resolveOnboardingLine } from '../narration/onboarding-lines.ts'
import type { StepProps } from './get-started-page.tsx'
import { useKeptChoice } from './kept-choices.tsx'
import { Stage } from './stage.tsx'
import styles from './get-started.module.css'

/** The keys of what is chosen from each source. */
type Selection = Readonly<Record<string, ReadonlySet<string>>>
/**
 * One shared set, so that a source without a choice gets the same object at each render.
 */
const nothing: ReadonlySet<string> = new Set()
const nowhere: Selection = {}

/** Brings over work from other apps, while the person goes on. */
export function ImportStep({ onNext, onBack }: StepProps) {
  const t = useTranslation()
  const { sources, counts } = useImportSources()
  const [selected, setSelected] = useKeptChoice('import', nowhere)
  const start = useStartImportRun()
  // Waits for all the counts, so that sources don't appear one by one. A failed count is no longer
  // pending and holds nothing up.
  const loading = sources.isPending || counts.some(({ isPending }) => isPending)
  // One that can't be counted has something to tell too.
  const offered = (sources.data ?? []).filter((_, at) => counts[at]?.isError || (counts[at]?.data ?? 0) > 0)
  // A source can stay in `selected` with an empty set after its last key is taken out, and must
  // not reach the request. With 2, 0 and 3 keys in three sources, two sources are sent and `count`
  // is 5.
  const chosen = Object.entries(selected).filter(([, keys]) => keys.size > 0)
  const count = chosen.reduce((sum, [, keys]) => sum + keys.size, 0)

  // One request carries all the sources. Its automation keys are always empty, so this step asks
  // for workspaces alone.
  const run = useMutation({
    mutationFn: () =>
      start.mutateAsync({
        origin: 'onboarding',
        sources: chosen.map(([sourceId, keys]): ImportRequest['sources'][number] => ({
          sourceId,
          workspaceKeys: [...keys],
          automationKeys: [],
        })),
      }),
    onSuccess() {
      // Emptied before leaving, or coming back would offer to start the same import again. If the
      // start fails, this isn't reached: the choice stays and the button can be pressed once more.
      setSelected(() => nowhere)
      onNext()
    },
  })
  return (
    <Stage
      title={t('onboarding.guided.step.import')}
      line={resolveOnboardingLine({
        step: 'import',
        loading,
        apps: offered.map(({ label }) => label),
        locale: t.locale,
      })}
      next={
        count > 0
          ? {
              label: t('onboarding.guided.import.start', { count }),
              onSelect: () => run.mutate(),
              isBusy: run.isPending,
            }
          : { label: t('onboarding.guided.continue'), onSelect: onNext }
      }
      onSkip={count > 0 ? onNext : undefined}
      onBack={onBack}
    >
      {!loading &&
        offered.map((source) => (
          <SourceToImport
            key={source.id}
            source={source}
            isOnly={offered.length === 1}
            selected={selected[source.id] ?? nothing}
            onSelectedChange={(keys) => setSelected((before) => ({ ...before, [source.id]: keys }))}
          />
        ))}
    </Stage>
  )
}

interface SourceToImportProps {
  source: ImportSourceInfo
  /**
   * Drops the visible heading when there is nothing to tell apart. The section keeps its name in
   * `aria-label`.
   */
  isOnly: boolean
  selected: ReadonlySet<string>
  onSelectedChange: (selected: ReadonlySet<string>) => void
}

function SourceToImport({ source, isOnly, selected, onSelectedChange }: SourceToImportProps) {
  const now = useNow()
  // Mounted only after the counting is done, so the step doesn't ask for workspaces before that.
  const read = useImportWorkspaces(source.id)
  return (
    <section aria-label={source.label} className={styles.source}>
      {!isOnly && <h2>{source.label}</h2>}
      <ImportSourcePanel
        source={source}
        read={read}
        selected={selected}
        onSelectedChange={onSelectedChange}
        now={now}
      />
    </section>
  )
}
