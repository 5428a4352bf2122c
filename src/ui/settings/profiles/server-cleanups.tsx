/*
 * Lists the leftover servers by machine and offers to retry the removal or to forget the entry,
 * each where the host bridge has the method. Forgetting runs at once, while a retry first passes
 * through a confirmation. Both end in run, which marks the entry as busy, waits for the bridge and
 * turns a failure into a toast. The list itself comes from the props and is not changed here.
 */
import { RefreshCw, X } from 'lucide-react'
import { useState } from 'react'
import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './profiles.module.css'

type ServerCleanup = ProfilesSnapshot['serverCleanups'][number]

/** Servers of deleted profiles that are still on their machines, perhaps because somebody uses them. */
export function ServerCleanups({ cleanups }: { cleanups: readonly ServerCleanup[] }) {
  const t = useTranslation()
  // One id for the whole list: while it is set, the buttons of every row are disabled, so a second
  // action can't start from them. The retry button of the matching row shows the loading state.
  const [busyId, setBusyId] = useState<string | null>(null)
  // The entry whose retry awaits confirmation; null keeps the dialog away.
  const [asked, ask] = useState<ServerCleanup | null>(null)
  const bridge = getHostBridge()?.profiles
  if (cleanups.length === 0) return null

  // Catches what act throws, so callers may drop the promise with void. An act that yields
  // undefined, because the bridge lacks the method, simply passes the await.
  async function run({ id, machine }: ServerCleanup, act: () => Promise<void> | undefined): Promise<void> {
    setBusyId(id)
    try {
      await act()
    } catch (err) {
      toast.error({ title: t('profiles.cleanups.failed', { machine }), cause: err })
    } finally {
      setBusyId(null)
    }
  }
  const heading = t('profiles.cleanups.heading')
  return (
    <section className={styles.host}>
      <h3>{heading}</h3>
      <ul aria-label={heading} className={styles.rows}>
        {cleanups.map((cleanup) => {
          const { id, machine } = cleanup
          return (
            <li key={id} className={styles.row}>
              <span className={styles.name}>{machine}</span>
              {bridge?.retryServerCleanup && (
                <IconButton
                  size="xs"
                  label={t('profiles.cleanups.retry', { machine })}
                  loading={busyId === id}
                  disabled={busyId !== null}
                  onClick={() => ask(cleanup)}
                >
                  <RefreshCw aria-hidden />
                </IconButton>
              )}
              {bridge?.forgetServerCleanup && (
                <IconButton
                  size="xs"
                  label={t('profiles.cleanups.forget', { machine })}
                  disabled={busyId !== null}
                  onClick={() => void run(cleanup, () => bridge.forgetServerCleanup?.(id))}
                >
                  <X aria-hidden />
                </IconButton>
              )}
            </li>
          )
        })}
      </ul>
      {asked && (
        <ConfirmDialog
          open
          destructive
          title={t('profiles.cleanups.question', { machine: asked.machine })}
          description={t('profiles.hosts.removeNote', { machine: asked.machine })}
          warning={t('remote.server.updateState.unknown', { name: asked.machine })}
          confirmLabel={t('common.remove')}
          onConfirm={() => {
            // Closes the dialog before the work starts, so progress shows on the row. The asked of
            // this render still holds the entry on the next line, as setting state affects later
            // renders.
            ask(null)
            void run(asked, () => bridge?.retryServerCleanup?.(asked.id))
          }}
          onClose={() => ask(null)}
        />
      )}
    </section>
  )
}
