/*
 * Decides from the state of a workspace query what to show for one import source: an error with a
 * retry button, a loading status, a note that there is nothing, or the picker. The query and the
 * selection both belong to the caller; the picker's remaining props pass through unchanged.
 */
import { CircleAlert } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { Alert, AlertDescription, AlertTitle } from '#ui/components/surfaces/cards.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { errorMessage } from '#common/text/error-message.ts'
import type { ImportSourceInfo } from '#common/onboarding/import.ts'
import type { useImportWorkspaces } from './import-queries.ts'
import { canImport, ImportWorkspacePicker, type ImportWorkspacePickerProps } from './import-workspace-picker.tsx'
import styles from './import.module.css'

/**
 * Leaves out the two props that the panel fills in itself, from `source` and `read`.
 */
interface ImportSourcePanelProps extends Omit<ImportWorkspacePickerProps, 'sourceLabel' | 'workspaces'> {
  source: ImportSourceInfo
  read: ReturnType<typeof useImportWorkspaces>
}

/** The workspaces of one app, or why there are none to choose from. */
export function ImportSourcePanel({ source: { label: app }, read, ...picker }: ImportSourcePanelProps) {
  const t = useTranslation()
  const { data, error, isFetching, refetch } = read
  // Comes before the data check, so an error replaces the list even if data from an earlier read
  // is still there.
  if (error) {
    return (
      <Alert variant="destructive">
        <CircleAlert aria-hidden />
        <AlertTitle>{t('importApps.listError', { app })}</AlertTitle>
        <AlertDescription>{errorMessage(error)}</AlertDescription>
        <Button variant="outline" size="sm" loading={isFetching} onClick={() => void refetch()}>
          {t('importApps.retry')}
        </Button>
      </Alert>
    )
  }
  if (!data) return <LoadingStatus label={t('importApps.listLoading', { app })} />
  // Three workspaces of which none is ready get the same note as an empty list.
  if (!data.some(canImport)) return <p className={styles.nothing}>{t('onboarding.import.nothing')}</p>
  return <ImportWorkspacePicker {...picker} sourceLabel={app} workspaces={data} />
}
