/*
 * Opens the add-profile dialog on command. The dialog is mounted only while `isOpen` is true, so
 * closing it also discards its component state.
 */
import { Suspense, useState } from 'react'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { useHostProfilesState } from '#ui/shell/hooks/use-host-profiles-state.ts'
import { useAppCommand } from './app-command.ts'

function AddProfileCommand() {
  const { 'add-profile': Dialog } = useFlows()
  const state = useHostProfilesState()
  const [isOpen, setOpen] = useState(false)
  // Null means that there is no profile state to hand to the dialog, so the command stays off.
  useAppCommand('add-profile', () => setOpen(true), { enabled: Dialog !== undefined && state !== null })
  return (
    <Suspense>{isOpen && Dialog && <Dialog via="command" state={state} onClose={() => setOpen(false)} />}</Suspense>
  )
}

export default { windows: ['main'], gates: 'inside', Component: AddProfileCommand } satisfies HostSlot
