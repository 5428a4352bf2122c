/*
 * Draws the help page, with links to further help and actions on the logs. Two of the links set a
 * value held outside the page, and the one for the shortcuts navigates. The log actions run as
 * mutations, so a button can show that it is busy and each failure ends in the same error toast.
 * What they can do depends on the host bridge, which may be missing.
 */
import { useMutation } from '@tanstack/react-query'
import { useNavigate, useRouter } from '@tanstack/react-router'
import { useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { saveBlob } from '#ui/foundation/host/save-blob.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isAboutShown } from '#ui/help/about/about-shown.ts'
import { shownNotes } from '#ui/help/whats-new/shown-notes.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import styles from './help.module.css'

export default function HelpSettingsPage() {
  const section = useSettingsSections()
  return (
    <>
      <SettingsSection {...section('onboarding-help')}>
        <HelpLinks />
      </SettingsSection>
      <SettingsSection {...section('logs')}>
        <SettingAnchor settingId="help.logs">
          <LogActions />
        </SettingAnchor>
      </SettingsSection>
    </>
  )
}

function HelpLinks() {
  const t = useTranslation()
  const { appVersion } = contextOf(useRouter())
  const navigate = useNavigate()
  // Without this check the button could lead to a page that the directory doesn't hold.
  const hasShortcuts = usePages().has('settings-keyboard-shortcuts')
  return (
    <div className={styles.actions}>
      <Button onClick={() => shownNotes.set({ version: appVersion })}>{t('about.releaseNotes')}</Button>
      {hasShortcuts && (
        <Button onClick={() => void navigate({ to: '/settings/keyboard-shortcuts' })}>
          {t('settings.page.keyboard-shortcuts')}
        </Button>
      )}
      <Button onClick={() => isAboutShown.set(true)}>{t('about.title')}</Button>
    </div>
  )
}

/**
 * Saves the logs in one of three ways. A bridge that can save a bundle does so alone unless its
 * binding is remote; a remote one is also given what the backend packed, or the error message in
 * its place. Without such a bridge the base64 from the backend becomes a zip here.
 */
async function saveLogs(app: BackendClient['app']) {
  const { bindingKind, logs } = getHostBridge() ?? {}
  if (logs?.saveBundle) {
    if (bindingKind !== 'remote') return logs.saveBundle()
    // The log of this computer is worth most when the other one doesn't answer.
    return logs.saveBundle(await app.packageLogs().catch(({ message }: Error) => ({ error: message })))
  }
  // A rejection isn't caught here, since there is no other log to save. It fails the mutation in
  // LogActions, which shows the toast.
  const { base64 } = await app.packageLogs()
  return saveBlob('orvane-logs.zip', new Blob([Uint8Array.fromBase64(base64)], { type: 'application/zip' }))
}

function LogActions() {
  const t = useTranslation()
  const { app } = useBackendClient()
  // The clear button just opens the dialog. The log is cleared from its confirm button, as that
  // can't be undone.
  const [isClearing, setClearing] = useState(false)
  const { logs } = getHostBridge() ?? {}
  const onError = (cause: unknown) => toast.error({ title: t('settings.logs.failed'), cause })
  // The optional calls let a missing bridge or method resolve to undefined. The button isn't drawn
  // in that case.
  const show = useMutation({ mutationFn: async () => logs?.showLocal?.(), onError })
  const save = useMutation({
    mutationFn: () => saveLogs(app),
    // Only the outcome 'saved' is announced. Any other result ends quietly, and a rejection goes
    // to onError.
    onSuccess: (outcome) => outcome === 'saved' && toast.success({ title: t('settings.logs.saved') }),
    onError,
  })
  const clear = useMutation({
    mutationFn: () => app.clearLog(),
    onSuccess: () => toast.success({ title: t('settings.logs.cleared') }),
    onError,
    // Runs after success and failure alike, so the dialog closes either way and an error is left
    // to the toast.
    onSettled: () => setClearing(false),
  })
  return (
    <div className={styles.actions}>
      {logs?.showLocal && (
        <Button loading={show.isPending} onClick={() => show.mutate()}>
          {t('settings.logs.show')}
        </Button>
      )}
      <Button loading={save.isPending} onClick={() => save.mutate()}>
        {t('settings.logs.save')}
      </Button>
      <Button variant="destructive-ghost" onClick={() => setClearing(true)}>
        {t('settings.logs.clear')}
      </Button>
      <ConfirmDialog
        open={isClearing}
        destructive
        pending={clear.isPending}
        title={t('settings.logs.clearConfirmTitle')}
        description={t('settings.logs.clearConfirmMessage')}
        warning={t('common.cantUndo')}
        confirmLabel={t('settings.logs.clearConfirm')}
        cancelLabel={t('settings.logs.clearCancel')}
        onConfirm={() => clear.mutate()}
        onClose={() => setClearing(false)}
      />
    </div>
  )
}
