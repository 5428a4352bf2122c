import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { guarded, useAppCommand } from '#ui/shell/commands/app-command.ts'
import { importAppsRequest, openImportAppsDialog } from './import-apps-request.ts'

const ImportAppsDialog = trackLazyResidency(() => import('./import-apps-dialog.tsx'), 'ImportAppsDialog')

function ImportAppsHost() {
  const request = usePageValue(importAppsRequest)
  useAppCommand(
    'import-from-app',
    guarded(() => openImportAppsDialog()),
  )
  return request && <ImportAppsDialog key={request} />
}

export default { windows: ['main'], gates: 'inside', Component: ImportAppsHost } satisfies HostSlot
