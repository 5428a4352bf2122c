import { skipToken, useQuery } from '@tanstack/react-query'
import { useCallback, useContext } from 'react'
import { hasDangerousExtension } from '#common/files/dangerous-extensions.ts'
import { defaultApp } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { OutsideAppsContext, type OutsideApps } from '#ui/foundation/outside-apps.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { FileCandidate } from './file-candidate.ts'

/** What opens files outside of Orvane. */
export interface FileApps {
  /** Undefined when none is installed, or when the person wants the default application. */
  editorId: string | undefined
  refresh: () => void
}

/** Null in windows that show another machine, and in browsers: the files are on the back end's computer. */
export function useOutsideApps(): OutsideApps | null {
  const apps = useContext(OutsideAppsContext)
  return getHostBridge()?.bindingKind === 'local' ? apps : null
}

/** Null where files can't be opened. */
export function useFileApps(): FileApps | null {
  const apps = useOutsideApps()
  const { data: editors = [], refetch } = useQuery({
    queryKey: ['installedEditors'],
    queryFn: apps ? async () => (await apps.getInstalledEditors()).map(({ id }) => id) : skipToken,
    staleTime: Infinity,
  })
  const { value: preferred } = useAppSetting(settings['general.default-editor'].key)
  const refresh = useCallback(() => void refetch(), [refetch])
  if (!apps) return null
  const editorId = preferred === defaultApp ? undefined : (editors.find((id) => id === preferred) ?? editors[0])
  return { editorId, refresh }
}

/** Agents name any file they like, and a press on its name must never start a program. */
export function useFileOpener(): ((file: FileCandidate) => Promise<void>) | null {
  const t = useTranslation()
  const apps = useOutsideApps()
  const editorId = useFileApps()?.editorId
  const open = useCallback(
    async ({ path, line, column }: FileCandidate) => {
      try {
        if (editorId) await apps?.openInEditor(editorId, path, line === undefined ? undefined : { line, column })
        else if (hasDangerousExtension(path)) await apps?.revealInFileManager(path)
        else await apps?.openFileWithDefaultApp(path)
      } catch (err) {
        toast.error({ id: `open-file-failed:${path}`, title: t('fileLink.openFailed'), message: String(err) })
      }
    },
    [apps, editorId, t],
  )
  return apps && open
}
