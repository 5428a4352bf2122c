import { CircleAlert } from 'lucide-react'
import { useState } from 'react'
import type { ImportSourceInfo, ImportWorkspace } from '#common/onboarding/import.ts'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Dialog, DialogContent, DialogFooter } from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { Alert, AlertTitle } from '#ui/components/surfaces/cards.tsx'
import { useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { closeImportAppsDialog } from './import-apps-request.ts'
import { ImportDialogHeader } from './import-dialog-header.tsx'
import {
  useImportSources,
  useImportWorkspaces,
  usePrefetchImportWorkspaces,
  useStartImportRun,
} from './import-queries.ts'
import { ImportSourcePanel } from './import-source-panel.tsx'
import { canImport } from './import-workspace-picker.tsx'
import styles from './import.module.css'

/** Lets the person choose what becomes a task. The import itself shows in the top bar. */
export function ImportAppsDialog() {
  const t = useTranslation()
  const { sources, counts } = useImportSources()
  const { data, error, isFetching, refetch } = sources
  const isCounted = counts.every(({ isPending }) => !isPending)
  usePrefetchImportWorkspaces(isCounted)
  const title = t('importApps.appsTitle')

  const body = () => {
    if (error) {
      return (
        <>
          <ImportDialogHeader title={title} description={t('importApps.appsDescription')} />
          <Alert variant="destructive">
            <CircleAlert aria-hidden />
            <AlertTitle>{t('importApps.appsError')}</AlertTitle>
          </Alert>
          <DialogFooter>
            <Button variant="primary" loading={isFetching} onClick={() => void refetch()}>
              {t('importApps.retry')}
            </Button>
          </DialogFooter>
        </>
      )
    }
    if (!data || !isCounted) {
      return (
        <>
          <ImportDialogHeader title={title} description={t('importApps.appsDescription')} />
          <LoadingStatus label={t('importApps.appsLoading')} />
        </>
      )
    }
    if (data.length === 0) {
      return (
        <>
          <ImportDialogHeader title={title} description={t('importApps.none')} />
          <DialogFooter>
            <Button variant="primary" onClick={closeImportAppsDialog}>
              {t('importApps.done')}
            </Button>
          </DialogFooter>
        </>
      )
    }
    // One that can't be counted has something to tell too.
    const first = data.find((_, at) => counts[at]!.isError || (counts[at]!.data ?? 0) > 0) ?? data[0]!
    return <ImportChoice sources={data} counts={counts.map((count) => count.data)} first={first} />
  }
  return (
    <Dialog open onOpenChange={(next) => !next && closeImportAppsDialog()}>
      <DialogContent className={styles.dialog} onOpenAutoFocus={(event) => event.preventDefault()}>
        {body()}
      </DialogContent>
    </Dialog>
  )
}

interface ImportChoiceProps {
  sources: readonly ImportSourceInfo[]
  /** How much can be imported of each. */
  counts: readonly (number | undefined)[]
  first: ImportSourceInfo
}

function ImportChoice({ sources, counts, first }: ImportChoiceProps) {
  const t = useTranslation()
  const now = useNow()
  const [sourceId, setSourceId] = useState(first.id)
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const source = sources.find(({ id }) => id === sourceId) ?? first
  const read = useImportWorkspaces(source.id)
  const start = useStartImportRun()
  const workspaces = read.data ?? []
  const chosen = workspaces.filter((workspace) => canImport(workspace) && selected.has(workspace.key))
  const missing = workspaces.filter(({ status }) => status === 'missing-folder').length

  function run() {
    const workspaceKeys = chosen.map(({ key }) => key)
    start.mutate({ origin: 'dialog', sources: [{ sourceId: source.id, workspaceKeys, automationKeys: [] }] })
    closeImportAppsDialog()
  }
  return (
    <>
      <ImportDialogHeader title={t('importApps.appsTitle')} description={t('importApps.appsDescription')} />
      {sources.length === 1 ? (
        <strong>{source.label}</strong>
      ) : (
        <SegmentedControl
          aria-label={t('importApps.chooseApp')}
          className={styles.sources}
          value={source.id}
          options={sources.map(({ id, label }, at) => ({
            value: id,
            label,
            short: (
              <>
                {label} {counts[at] !== undefined && <small>{counts[at]}</small>}
              </>
            ),
          }))}
          onChange={(id) => {
            setSourceId(id)
            setSelected(new Set())
          }}
        />
      )}
      <ImportSourcePanel
        source={source}
        read={read}
        selected={selected}
        onSelectedChange={setSelected}
        now={now}
        maxHeightClassName={styles.bounded}
      />
      {missing > 0 && <p className={styles.nothing}>{t('importApps.missing', { count: missing })}</p>}
      <ImportedTasks workspaces={workspaces} />
      <DialogFooter>
        <Button onClick={closeImportAppsDialog}>{t('common.cancel')}</Button>
        <Button
          variant="primary"
          aria-disabled={chosen.length === 0}
          title={chosen.length === 0 ? t('importApps.chooseFirst') : undefined}
          onClick={run}
        >
          {chosen.length === 0 ? t('importApps.importNone') : t('importApps.import', { count: chosen.length })}
        </Button>
      </DialogFooter>
    </>
  )
}

function ImportedTasks({ workspaces }: { workspaces: readonly ImportWorkspace[] }) {
  const t = useTranslation()
  const revealTask = useRevealTask()
  const tasks = new Map(workspaces.flatMap(({ importedTask: task }) => (task ? [[task.id, task.name]] : [])))
  if (tasks.size === 0) return null
  return (
    <details className={styles.imported}>
      <summary>
        {t('importApps.imported')} <small>{tasks.size}</small>
      </summary>
      <ul>
        {[...tasks].map(([taskId, task]) => (
          <li key={taskId}>
            <Button
              variant="quiet"
              size="sm"
              aria-label={t('importApps.openTask', { task })}
              onClick={() => {
                closeImportAppsDialog()
                revealTask({ taskId })
              }}
            >
              <span className={styles.cut}>{task}</span>
            </Button>
          </li>
        ))}
      </ul>
    </details>
  )
}
