/*
 * Offers the folder for clones as an editable field, with a note if that folder does not exist and
 * a button that scans it again. The backend supplies the default folder, the setting supplies the
 * chosen one, and the field itself does the editing. Writes go through a dedicated store function
 * and not through the plain setting write.
 */
import { useQuery } from '@tanstack/react-query'
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { settings } from '#contract/settings/values.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { RootField } from './root-field.tsx'
import { useScanRepositoriesRoot, useSetRepositoriesRoot } from './use-set-repositories-root.ts'

/** Where clones go, and where Orvane looks for repositories. */
export function RepositoriesRootRow() {
  const t = useTranslation()
  const { git } = useBackendClient()
  const { data: root } = useQuery({
    queryKey: queryKeys.defaultRoot('repositories'),
    queryFn: () => git.getDefaultRepositoriesRoot(),
  })
  const setRoot = useSetRepositoriesRoot()
  const { value } = useSettingWithLocal(settings['defaults.repositories-root'].key)
  // Checks the folder in force: a stored, non-empty path comes first, otherwise the default. Until
  // one of them is known the path is undefined and nothing is checked.
  const isMissing = useRepositoriesRootMissing(typeof value === 'string' && value ? value : root)
  // The field needs the default as its placeholder, so the row waits for it even if a path is
  // stored.
  if (root === undefined) return null
  return (
    <RootField
      settingId="defaults.repositories-root"
      fallback={root}
      store={setRoot}
      note={isMissing && <p className={settingsTextStyles.help}>{t('settings.repositoriesRoot.notYet')}</p>}
      actions={<RescanRootButton />}
    />
  )
}

/**
 * Answers true only after a listing came back with `ENOENT`. Loading, a failed query and other
 * error codes all give false, so the note does not appear on a mere suspicion.
 */
function useRepositoriesRootMissing(path: string | undefined): boolean {
  const { app } = useBackendClient()
  const { data } = useQuery({
    queryKey: queryKeys.repositoriesRootMissing(path ?? ''),
    queryFn: async () => (await app.listDirectory(path)).errorCode === 'ENOENT',
    enabled: path !== undefined,
  })
  return data === true
}

function RescanRootButton() {
  const t = useTranslation()
  const scan = useScanRepositoriesRoot()
  const [isScanning, setScanning] = useState(false)
  return (
    <Button
      size="sm"
      loading={isScanning}
      onClick={async () => {
        setScanning(true)
        await scan()
        setScanning(false)
      }}
    >
      <RefreshCw aria-hidden />
      {t('settings.defaultRepositoriesRootScan')}
    </Button>
  )
}
