/*
 * Offers a stop button for remote work that has run for a while. Each entry of the shared
 * `remoteWork` list gets an invisible component, whose effect shows a toast after a delay and
 * takes it away when the entry leaves the list.
 */
import { useEffect } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { remoteWork, type RemoteWork } from '#ui/foundation/client/remote-work.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Most is over by then. */
const quietMs = 5_000

/** What waits long for a git host can be stopped, whichever view has begun it. */
function LongRemoteWork() {
  return usePageValue(remoteWork).map((work) => (
    <StoppableWork key={`${work.kind} ${work.place} ${work.since}`} work={work} />
  ))
}

function StoppableWork({ work: { kind, place, since } }: { work: RemoteWork }) {
  const t = useTranslation()
  const { git } = useBackendClient()
  useEffect(() => {
    const id = `remote-work ${kind} ${place} ${since}`
    // `/code/shop/` gives `shop`, as empty segments are skipped; a bare `/` has no other segment
    // and stays as it is.
    const name = place.split(/[/\\]/).findLast(Boolean) ?? place
    const show = () =>
      toast.info({
        id,
        title: t(`sync.remoteWork.${kind}`, { name }),
        message: t('sync.remoteWork.waiting'),
        duration: Infinity,
        actions: [{ label: t('sync.update.stop'), onClick: () => git.stopRemoteWork(place) }],
      })
    // Counted from the start of the work, not from mounting: work begun 3 seconds ago waits 2
    // more, and work begun 8 seconds ago shows at once.
    const timer = setTimeout(show, Math.max(0, since + quietMs - Date.now()))
    // Covers both endings: work that finishes early never shows its toast, and work that finishes
    // late loses it.
    return () => {
      clearTimeout(timer)
      toast.dismiss(id)
    }
  }, [git, kind, place, since, t])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: LongRemoteWork } satisfies HostSlot
