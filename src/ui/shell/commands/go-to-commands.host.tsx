/*
 * Opens the file, folder and go-to dialogs, one at a time, since a single state says which is
 * shown. While the palette's code loads, `EarlyKeys` collects the typing: "ab" typed by then
 * reaches the palette as `typed`.
 */
import { Suspense, useState } from 'react'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { EarlyKeys } from './early-keys.tsx'
import { guarded, useAppCommand } from './app-command.ts'

function GoToCommands() {
  const { 'open-file': OpenFile, 'open-folder': OpenFolder, 'go-to-palette': Palette } = useFlows()
  const [shown, show] = useState<'open-file' | 'open-folder' | 'files' | 'tasks'>()
  const [typed, setTyped] = useState('')
  const open = (flow: typeof shown) => () => {
    // Cleared on opening and on closing alike, so that no text from an earlier palette turns up in
    // the next.
    setTyped('')
    show(flow)
  }
  useAppCommand('open-file', guarded(open('open-file')), { enabled: OpenFile !== undefined })
  useAppCommand('open-folder', guarded(open('open-folder')), { enabled: OpenFolder !== undefined })
  useAppCommand('go-to-file', guarded(open('files')), { enabled: Palette !== undefined })
  // Not guarded, unlike the others: it also works over an open dialog, and switches a palette that
  // shows files to tasks.
  useAppCommand('go-to-task', open('tasks'), { enabled: Palette !== undefined })

  const onClose = open(undefined)
  return (
    <Suspense>
      {shown === 'open-file' && OpenFile && <OpenFile onClose={onClose} />}
      {shown === 'open-folder' && OpenFolder && <OpenFolder onClose={onClose} />}
      {(shown === 'files' || shown === 'tasks') && Palette && (
        <Suspense fallback={<EarlyKeys onText={setTyped} onClose={onClose} />}>
          <Palette mode={shown} typed={typed} onClose={onClose} />
        </Suspense>
      )}
    </Suspense>
  )
}

export default { windows: ['main'], gates: 'inside', Component: GoToCommands } satisfies HostSlot
