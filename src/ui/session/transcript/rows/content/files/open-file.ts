import { skipToken, useQuery } from '@tanstack/react-query'
import { useCallback, useContext, useMemo } from 'react'
import { CodedError } from '#common/server/coded-error.ts'
import { hasDangerousExtension } from '#common/files/dangerous-extensions.ts'
import { openFilePreview } from '#ui/work/files/file-preview.ts'
import { defaultApp } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { getLocalShell, useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { OutsideAppsContext, type OutsideApps } from '#ui/foundation/outside-apps.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLastEditor, useNoteLastEditor } from '#ui/shell/hosts/last-editor.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useAgentSessionById } from '#ui/session/data/roster.ts'
import { TranscriptScopeContext } from '#ui/session/transcript/rows/transcript-scope.ts'
import type { FileCandidate } from './file-candidate.ts'
import { OpenInPageContext } from './open-in-page.ts'

/** The applications that can open a file. */
export interface FileApps {
  /** The chosen editor; undefined when none is installed, or the person prefers the default application. */
  editorId: string | undefined
  refresh: () => void
}

/** Null in browsers, and when the files are on another computer. */
export function useOutsideApps(): OutsideApps | null {
  const apps = useContext(OutsideAppsContext)
  const { editor, reveal } = useShellCapabilities()
  const noteLast = useNoteLastEditor()
  return useMemo(() => {
    if (getHostBridge()?.bindingKind === 'local') return apps && withNote(apps, noteLast)
    const shell = getLocalShell()
    if (!shell || !editor) return null
    const own: OutsideApps = {
      getInstalledEditors: () => shell.getInstalledEditors(),
      // Without a line, an editor would take the file for a folder.
      openInEditor: (editorId, path, place = { line: 1 }) => shell.openInEditor(editorId, path, place),
      ...(reveal && { revealInFileManager: (path) => shell.reveal(path) }),
    }
    return withNote(own, noteLast)
  }, [apps, editor, reveal, noteLast])
}

/** Adds that the application which opened something is remembered for the next time. */
function withNote(apps: OutsideApps, noteLast: (editorId: string) => void): OutsideApps {
  const { openFileWithDefaultApp } = apps
  return {
    ...apps,
    openInEditor(editorId, ...where) {
      noteLast(editorId)
      return apps.openInEditor(editorId, ...where)
    },
    ...(openFileWithDefaultApp && {
      async openFileWithDefaultApp(path) {
        await openFileWithDefaultApp(path)
        noteLast(defaultApp)
      },
    }),
  }
}

/** Null where files can't be opened. */
export function useFileApps(): FileApps | null {
  const apps = useOutsideApps()
  const { data: editors = [], refetch } = useQuery({
    queryKey: ['installedEditors'],
    queryFn: apps ? async () => (await apps.getInstalledEditors()).map(({ id }) => id) : skipToken,
    staleTime: Infinity,
  })
  const { value: preferred } = useSettingWithLocal(settings['general.default-editor'].key)
  const last = useLastEditor()
  const refresh = useCallback(() => void refetch(), [refetch])
  if (!apps) return null
  const targets = apps.openFileWithDefaultApp ? [...editors, defaultApp] : editors
  const target = targets.find((id) => id === preferred) ?? targets.find((id) => id === last) ?? editors[0]
  return { editorId: target === defaultApp ? undefined : target, refresh }
}

/** The modifier keys that were held during a click. */
export type ClickModifiers = Pick<MouseEvent, 'metaKey' | 'ctrlKey' | 'shiftKey'>

const opensOutside = (click: ClickModifiers | undefined): boolean =>
  click !== undefined && click.shiftKey && (isMacPlatform() ? click.metaKey : click.ctrlKey)

interface FileOpening {
  apps: OutsideApps
  editorId: string | undefined
}

/** Opens a file outside of Orvane, but never runs a program: agents can name any file. */
export async function openFileOutside(
  { apps, editorId }: FileOpening,
  { path, line, column }: FileCandidate,
): Promise<void> {
  if (editorId) return apps.openInEditor(editorId, path, line === undefined ? undefined : { line, column })
  if (hasDangerousExtension(path) || !apps.openFileWithDefaultApp) return apps.revealInFileManager?.(path)
  try {
    await apps.openFileWithDefaultApp(path)
  } catch (err) {
    // The back end refuses to open a program, and only there a program without an ending is known as one.
    if (!(err instanceof CodedError) || err.code !== 'file_refused') throw err
    await apps.revealInFileManager?.(path)
  }
}

/**
 * Answers a function that opens a file named in a message, an attachment or a terminal. It opens in a view that has it
 * already, or else in a preview over the page; with Mod and Shift held, outside of Orvane.
 */
export function useFileOpener(): (file: FileCandidate, click?: ClickModifiers) => Promise<void> {
  const t = useTranslation()
  const apps = useOutsideApps()
  const editorId = useFileApps()?.editorId
  const openInPage = useContext(OpenInPageContext)
  const sessionId = useContext(TranscriptScopeContext)?.sessionId
  const { data: session } = useAgentSessionById(sessionId ?? '')
  const { taskId, worktreeId } = session ?? {}
  return useCallback(
    async (file: FileCandidate, click?: ClickModifiers) => {
      try {
        if (apps && opensOutside(click)) await openFileOutside({ apps, editorId }, file)
        else if (!(await openInPage?.(file))) {
          const origin = sessionId && taskId ? { sessionId, taskId, ...(worktreeId && { worktreeId }) } : undefined
          openFilePreview({ path: file.path, line: file.line, origin })
        }
      } catch (err) {
        toast.error({
          id: `open-file-failed:${file.path}`,
          title: t('fileLink.openFailed'),
          cause: err,
        })
      }
    },
    [apps, editorId, openInPage, sessionId, taskId, worktreeId, t],
  )
}
