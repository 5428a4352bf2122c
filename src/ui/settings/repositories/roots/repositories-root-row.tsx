import { useQuery } from '@tanstack/react-query'
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { RootField } from './root-field.tsx'
import { useScanRepositoriesRoot, useSetRepositoriesRoot } from './use-set-repositories-root.ts'

/** Where clones go, and where Orvane looks for repositories. */
export function RepositoriesRootRow() {
  const { git } = useBackendClient()
  const { data: root } = useQuery({
    queryKey: queryKeys.defaultRoot('repositories'),
    queryFn: () => git.getDefaultRepositoriesRoot(),
  })
  const setRoot = useSetRepositoriesRoot()
  if (root === undefined) return null
  return (
    <RootField settingId="defaults.repositories-root" fallback={root} store={setRoot} actions={<RescanRootButton />} />
  )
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
