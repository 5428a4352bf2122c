import { queryOptions, useQuery } from '@tanstack/react-query'
import { useCallback } from 'react'
import { isRecord } from '#common/json/read.ts'
import { defaultApp } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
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

const editorsQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({
    queryKey: ['installedEditors'],
    queryFn: async () => {
      const editors = await app.getInstalledEditors()
      return Array.isArray(editors) ? editors.flatMap((editor) => (isEditor(editor) ? [editor.id] : [])) : []
    },
    staleTime: Infinity,
  })

const isEditor = (editor: unknown): editor is { id: string } => isRecord(editor) && typeof editor.id === 'string'

/** Not in windows that show another machine, and not in browsers: the files are on the back end's computer. */
export const opensFilesHere = (): boolean => getHostBridge()?.bindingKind === 'local'

/** Null where files can't be opened. */
export function useFileApps(): FileApps | null {
  const isLocal = opensFilesHere()
  const { data: editors = [], refetch } = useQuery({ ...editorsQuery(useBackendClient()), enabled: isLocal })
  const { value: preferred } = useAppSetting(settings['general.default-editor'].key)
  const refresh = useCallback(() => void refetch(), [refetch])
  if (!isLocal) return null
  const editorId = preferred === defaultApp ? undefined : (editors.find((id) => id === preferred) ?? editors[0])
  return { editorId, refresh }
}

/**
 * Files that do something when they are opened. Agents name any file they like, and a press on its name must never start
 * a program.
 */
const startsSomething =
  /\.(?:app|appimage|appref-ms|bat|chm|cmd|com|command|cpl|deb|desktop|dll|dmg|exe|gadget|hta|inf|iso|jar|jnlp|js|jse|lnk|msc|msi|msix|msp|mst|pif|pkg|ps1|psm1|reg|rpm|scf|scpt|scr|sh|terminal|tool|url|vb|vbe|vbs|webloc|workflow|ws|wsf|wsh)$/i

export function useFileOpener(): ((file: FileCandidate) => Promise<void>) | null {
  const t = useTranslation()
  const { app } = useBackendClient()
  const apps = useFileApps()
  const editorId = apps?.editorId
  const open = useCallback(
    async ({ path, line, column }: FileCandidate) => {
      try {
        if (editorId) await app.openInEditor(editorId, path, line === undefined ? undefined : { line, column })
        else if (startsSomething.test(path)) await app.revealInFileManager(path)
        else await app.openFileWithDefaultApp(path)
      } catch (err) {
        toast.error({ id: `open-file-failed:${path}`, title: t('fileLink.openFailed'), message: String(err) })
      }
    },
    [app, editorId, t],
  )
  return apps && open
}
