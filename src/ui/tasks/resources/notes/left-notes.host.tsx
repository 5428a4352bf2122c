/*
 * Starts saving the note edits left from before when it is mounted in the main window, and draws
 * nothing itself.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Brings into their notes what somebody wrote just before they quit. */
function LeftNotes() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  useEffect(() => {
    // The note code is loaded when the effect runs, not along with this component. The import and
    // the saving form one promise, so logFailure is handed a failure of either.
    const saving = import('#ui/work/notes/note-edits.ts').then((notes) => notes.saveLeftEdits({ client, queryClient }))
    logFailure('saving what was left of notes', saving)
  }, [client, queryClient])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: LeftNotes } satisfies HostSlot
