/*
 * Turns the host's outside apps and installed editors into a function from a relative path to a
 * label and a `run`. The preferred editor goes first, then the system's default app, and without
 * either the hook gives null. A failed opening ends in a toast, so callers have no promise to
 * handle.
 */
import { useMemo } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useInstalledEditors } from '#ui/foundation/host/installed-editors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { openFileOutside, useFileApps, useOutsideApps } from '#ui/session/transcript/rows/content/files/open-file.ts'

export interface OpenInAction {
  label: string
  run: () => void
}

/** How a file below this folder opens outside of Orvane; null where nothing can open it. */
export function useOpenInAction(basePath: string): ((path: string) => OpenInAction) | null {
  const t = useTranslation()
  const apps = useOutsideApps()
  const editorId = useFileApps()?.editorId
  const editors = useInstalledEditors({ enabled: apps !== null })
  // A preferred editor that isn't installed gets no name and counts as none, so `run` leaves its
  // id out as well.
  const name = editors.find(({ id }) => id === editorId)?.name
  return useMemo(() => {
    if (!apps || !(name || apps.openFileWithDefaultApp)) return null
    return (path) => ({
      label: name ? t('changesOverlay.openPathIn', { path, name }) : t('changesOverlay.openPathInDefaultApp', { path }),
      run() {
        const file = { path: `${basePath}/${path}` }
        openFileOutside({ apps, editorId: name && editorId }, file).catch((error: unknown) =>
          toast.error({ title: t('fileLink.openFailed'), cause: error }),
        )
      },
    })
  }, [apps, editorId, name, t, basePath])
}
