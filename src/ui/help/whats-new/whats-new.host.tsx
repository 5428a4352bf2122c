/*
 * Opens the release notes dialog when the page value shownNotes holds a version, and closes it by
 * setting that value back to null. The value is set by the command, by other hosts, or by an
 * effect that compares the running version with the stored one in the main window. The dialog and
 * the list of notes are imported only when they are needed.
 */
import { useRouter } from '@tanstack/react-router'
import { Suspense, useEffect, useState } from 'react'
import { textOf } from '#common/json/read.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useFrameKind } from '#ui/foundation/routes/use-frame-kind.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'
import { shownNotes } from './shown-notes.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'

const ChangelogModal = trackLazyResidency(() => import('./changelog-modal.tsx'), 'ChangelogModal')

/** The last version whose news the person has had a chance to read. */
const seenVersion = createStoredValue('seenVersion', (stored) => textOf(stored) ?? null)

/** Shows what is new once after an update, and whenever somebody asks. */
function WhatsNew() {
  const { appVersion } = contextOf(useRouter())
  const shown = usePageValue(shownNotes)
  // Read once and kept, because the effect below overwrites the stored value, while the dialog
  // still needs the earlier version to mark later ones as new.
  const [since] = useState(() => seenVersion.read())
  // Windows for one purpose keep to it, unless somebody asks.
  const isMain = useFrameKind() === 'main'
  useAppCommand('show-release-notes', () => shownNotes.set({ version: appVersion }))
  useEffect(() => {
    if (!isMain || since === appVersion) return
    // Stored before the checks, so that a first start and a step back to an older version are
    // recorded too.
    seenVersion.update(() => appVersion)
    // A first start has no news.
    if (since === null || compareVersions(appVersion, since) <= 0) return
    // Coming from 0.0.9 to 0.1.5, with 0.1.0 as the only note between them, opens 0.1.0. Without
    // such a note nothing opens.
    const showNewest = async () => {
      const { findNewestNote } = await import('./notes.ts')
      const version = findNewestNote({ since, upTo: appVersion })
      if (version) shownNotes.set({ version })
    }
    logFailure('looking for release notes', showNewest())
  }, [isMain, since, appVersion])
  if (!shown) return null
  return (
    <Suspense>
      <ChangelogModal
        open
        currentVersion={appVersion}
        initialVersion={shown.version}
        sinceVersion={since ?? undefined}
        onClose={() => shownNotes.set(null)}
      />
    </Suspense>
  )
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: WhatsNew } satisfies HostSlot
