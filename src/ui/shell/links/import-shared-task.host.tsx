import { openShareImport, pendingShareImport } from '#ui/foundation/links/open-app-link.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { guarded, useAppCommand } from '../commands/app-command.ts'
import { useFlows } from '../frame/flows.ts'
import { useAuthState } from '../gate/auth-state.ts'

function ImportSharedTaskHost() {
  const ImportDialog = useFlows()['import-shared-task']
  const pending = usePageValue(pendingShareImport)
  const hasService = useAuthState().data?.serviceConfigured === true
  useAppCommand('import-shared-task', guarded(openShareImport), { enabled: hasService && ImportDialog !== undefined })
  if (!pending || !ImportDialog) return null
  const close = () => pendingShareImport.read()?.id === pending.id && pendingShareImport.set(undefined)
  return <ImportDialog key={pending.id} initialUrl={pending.initialUrl} onClose={close} />
}

export default { windows: ['main'], gates: 'inside', Component: ImportSharedTaskHost } satisfies HostSlot
