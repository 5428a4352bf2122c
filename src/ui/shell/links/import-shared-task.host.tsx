/*
 * Shows the import dialog while a request is pending, and turns the request down with a toast
 * where importing is not possible. The pending request is page-wide state, which is read here and
 * cleared on refusal or close.
 */
import { useEffect } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useCanShareTasks } from '#ui/foundation/host/host-capabilities.ts'
import { openShareImport, pendingShareImport } from '#ui/foundation/links/open-app-link.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { guarded, useAppCommand } from '../commands/app-command.ts'
import { useFlows } from '../frame/flows.ts'

function ImportSharedTaskHost() {
  const ImportDialog = useFlows()['import-shared-task']
  const pending = usePageValue(pendingShareImport)
  const isSetUp = useCanShareTasks()
  const canImport = isSetUp === true && ImportDialog !== undefined
  useAppCommand('import-shared-task', guarded(openShareImport), { enabled: canImport })

  // Undefined means that the answer is not known yet: the request then waits, neither shown nor
  // refused.
  const isRefused = pending !== undefined && !canImport && isSetUp !== undefined
  useEffect(() => {
    if (!isRefused) return
    pendingShareImport.set(undefined)
    toast.info({ id: 'deep-link', title: translate('deepLink.sharingNotSetUp') })
  }, [isRefused])

  if (!pending || !canImport) return null
  // Compares ids so that a late close of an older dialog can't discard a newer request.
  const close = () => pendingShareImport.read()?.id === pending.id && pendingShareImport.set(undefined)
  return <ImportDialog key={pending.id} initialUrl={pending.initialUrl} onClose={close} />
}

export default { windows: ['main'], gates: 'inside', Component: ImportSharedTaskHost } satisfies HostSlot
