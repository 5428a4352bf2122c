import { useEffect } from 'react'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useReadingPreferences } from '../rows/list/reading-preferences.ts'
import { forgetStoredPlaces, restoreReadingPlaces, storeReadingPlaces } from './reading-place.ts'

// Called while the module loads, which is before any conversation opens.
restoreReadingPlaces()

/** Whoever loads the page anew, or starts the program again, reads on where they were. */
function ReadingPlaces() {
  const { remembersPosition } = useReadingPreferences()
  useEffect(() => {
    const leave = remembersPosition ? storeReadingPlaces : forgetStoredPlaces
    addEventListener('pagehide', leave)
    return () => removeEventListener('pagehide', leave)
  }, [remembersPosition])
  return null
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: ReadingPlaces } satisfies HostSlot
