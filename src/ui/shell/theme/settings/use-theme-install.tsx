/*
 * Runs theme installs, keeps track of which are under way and reports how they end. A request
 * brings its own function to run, and the result either counts as done, asks whether to replace an
 * existing file, or becomes an error toast. The question is a dialog element that the caller has
 * to render, and confirming it runs the same request again with leave to replace.
 */
import { useState, type ReactNode } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import type { ThemeInstallResult } from '#common/themes/theme-listing.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

export interface ThemeInstall {
  /** Tells it from others that run meanwhile. */
  key: string
  name: string
  /**
   * Called without an argument at first, and with true once the replacement has been confirmed.
   */
  run: (replace?: boolean) => Promise<ThemeInstallResult>
  /**
   * Also called when the result is 'unchanged', since the theme is then in place as well.
   */
  onInstalled?: () => void
}

export interface ThemeInstaller {
  install: (request: ThemeInstall) => void
  isInstalling: (key: string) => boolean
  /** Asks before a copy of the person's own is replaced. */
  dialog: ReactNode
}

/** Installs from the gallery or from a host, and says why when nothing came of it. */
export function useThemeInstall(): ThemeInstaller {
  const t = useTranslation()
  // A list, since several installs can overlap. Finishing one removes every entry with its key, so
  // requests that run together need different keys.
  const [running, setRunning] = useState<readonly string[]>([])
  const [asked, setAsked] = useState<{ request: ThemeInstall; file: string }>()

  async function install(request: ThemeInstall, replace?: boolean) {
    const title = t('settings.theme.installFailed', { name: request.name })
    // The update starts from the current list. The one captured at render could be stale and lose
    // the key of another install.
    setRunning((keys) => [...keys, request.key])
    try {
      const result = await request.run(replace)
      // Not a failure: the request is kept with the file's name, so that the dialog can start it
      // again.
      if (result.status === 'exists') setAsked({ request, file: result.file })
      else if (result.status === 'installed' || result.status === 'unchanged') request.onInstalled?.()
      else toast.error({ title, message: describeRefusal(result, t) })
    } catch (cause) {
      toast.error({ title, cause })
    }
    // Reached after success and failure alike, because the catch does not throw again. While the
    // question is open, the request therefore no longer counts as installing.
    setRunning((keys) => keys.filter((key) => key !== request.key))
  }

  return {
    install: (request) => void install(request),
    isInstalling: (key) => running.includes(key),
    dialog: asked && (
      <ConfirmDialog
        open
        destructive
        title={t('settings.theme.replaceTitle', { file: asked.file })}
        description={t('settings.theme.replaceBody', { name: asked.request.name })}
        confirmLabel={t('settings.theme.replace')}
        onClose={() => setAsked(undefined)}
        onConfirm={() => {
          // The dialog closes before the second run. The request is still at hand, because this
          // handler keeps the value from its own render.
          setAsked(undefined)
          void install(asked.request, true)
        }}
      />
    ),
  }
}

/**
 * Gets only results that are neither done nor a question. Whatever is left after the named cases
 * and 'full' is reported as busy.
 */
function describeRefusal(result: ThemeInstallResult, t: Translator): string {
  if (result.status === 'invalid') return result.message
  if (result.status === 'clash') return t('settings.theme.installClash', { ids: result.themeIds.join(', ') })
  if (result.status === 'needs-newer') return t('settings.theme.gallery.needsNewer')
  return t(result.status === 'full' ? 'settings.theme.installFull' : 'settings.theme.installBusy')
}
