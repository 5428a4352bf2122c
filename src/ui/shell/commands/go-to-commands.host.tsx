import { Suspense, useState } from 'react'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { guarded, useAppCommand } from './app-command.ts'

function GoToCommands() {
  const { 'open-file': OpenFile, 'open-folder': OpenFolder, 'go-to-palette': Palette } = useFlows()
  const [shown, show] = useState<'open-file' | 'open-folder' | 'files' | 'tasks'>()
  const open = (flow: typeof shown) => () => show(flow)
  useAppCommand('open-file', guarded(open('open-file')), { enabled: OpenFile !== undefined })
  useAppCommand('open-folder', guarded(open('open-folder')), { enabled: OpenFolder !== undefined })
  useAppCommand('go-to-file', guarded(open('files')), { enabled: Palette !== undefined })
  useAppCommand('go-to-task', open('tasks'), { enabled: Palette !== undefined })

  const onClose = open(undefined)
  return (
    <Suspense>
      {shown === 'open-file' && OpenFile && <OpenFile onClose={onClose} />}
      {shown === 'open-folder' && OpenFolder && <OpenFolder onClose={onClose} />}
      {(shown === 'files' || shown === 'tasks') && Palette && <Palette mode={shown} onClose={onClose} />}
    </Suspense>
  )
}

export default { windows: ['main'], gates: 'inside', Component: GoToCommands } satisfies HostSlot
