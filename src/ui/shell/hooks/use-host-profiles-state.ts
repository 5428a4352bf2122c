/*
 * Reads the profiles over the host bridge on mounting and subscribes to their changes.
 */
import { useEffect, useState } from 'react'
import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** The profiles of this computer; null until they are read, and in a browser. */
export function useHostProfilesState(): ProfilesSnapshot | null {
  const [state, setState] = useState<ProfilesSnapshot | null>(null)
  useEffect(() => {
    const profiles = getHostBridge()?.profiles
    if (!profiles) return
    const read = async () => {
      const first = await profiles.state()
      // A change that arrived during the read is newer than its result, so the read only fills a
      // state that is still null.
      setState((changed) => changed ?? first)
    }
    logFailure('reading profiles', read())
    return profiles.onChanged?.(setState)
  }, [])
  return state
}
