/*
 * Tells a person that the page and its server differ in version, and offers the ways out: updating
 * the application, replacing the server's build, or reloading. The full versions and the progress
 * of updates go into mismatchOffer, which picks the buttons. That offer and the shortened versions
 * go into mismatchHeading, which picks the words. A replacement that succeeds ends in the same
 * onRetry as the reload button.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { compareVersions } from '#common/text/version-order.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { BuildMismatch } from '#ui/foundation/start/build-mismatch.tsx'
import { checkForUpdates, restartToUpdate, useAppUpdates, useFollowedUpdates } from '../updates/app-updates.ts'
import { SkyMessageScreen } from '../sky/sky-message-screen.tsx'
import { PreShellUpdateStrip } from '../updates/pre-shell-update-strip.tsx'
import { mismatchHeading, mismatchOffer } from './mismatch-offer.ts'

/** The version without what tells its builds apart. */
const releaseOf = (version: string): string => version.split(/[-+]/, 1)[0]!

/** The page and its server are of two versions, also after the page was loaded anew. */
export function BuildMismatchScreen({ server, app, isRetrying, onRetry }: BuildMismatch) {
  const t = useTranslation()
  // Without a host bridge both are undefined, so neither updating nor replacing is offered and
  // only the reload button remains.
  const { remote, updater } = getHostBridge() ?? {}
  const canCheck = updater?.check !== undefined
  // Compares in full: a server at 2.0.0 is newer than an application at 2.0.0-beta.3, so an update
  // is looked for. serverNewer is false for the same pair, as both shorten to 2.0.0.
  const newerServer = compareVersions(server, app) > 0
  // Of two builds that lead to the same release, a person sees only that they differ.
  const serverNewer = compareVersions(releaseOf(server), releaseOf(app)) > 0
  const { status, check, row } = useAppUpdates()
  useFollowedUpdates()
  useEffect(() => {
    if (newerServer && canCheck) checkForUpdates()
  }, [newerServer, canCheck])

  const { data: host } = useQuery({
    queryKey: ['remote', 'mismatched-host'],
    // Falls back to null because TanStack Query treats undefined from a query function as a
    // failure.
    queryFn: async () => (await remote?.getState?.())?.config ?? null,
  })
  const replaceBuild = useMutation({
    // With no host this would do nothing and still count as a success, so the button depends on
    // canAct, which asks for the same two things.
    mutationFn: async () => host && remote?.updateServer?.(host, { replaceWithThisBuild: true }),
    onSuccess: onRetry,
  })

  // An update that is downloading, downloaded, waiting or restarting hides the replacement, even
  // after a failed check.
  const offer = mismatchOffer({
    newerServer,
    canAct: Boolean(host && remote?.updateServer),
    canCheck,
    check,
    updateInProgress: status.downloaded || status.download !== null || row === 'restarting' || row === 'waiting',
  })
  const { title, subtitle } = mismatchHeading(serverNewer, offer)
  // Parts that are missing are filtered out below; a failed replacement adds its message after the
  // two versions.
  const detail = [
    subtitle && t(subtitle),
    t('auth.gate.error.buildMismatchDetail', { server, app }),
    replaceBuild.error?.message,
  ]
  return (
    <SkyMessageScreen
      strip={<PreShellUpdateStrip statusOnly />}
      title={t(title)}
      body={detail.filter(Boolean).join(' ')}
      action={
        <>
          {offer.promoteAppUpdate && (
            <Button
              variant="primary"
              loading={check === 'checking' || status.download !== null}
              onClick={status.downloaded ? restartToUpdate : checkForUpdates}
            >
              {t(status.downloaded ? 'update.installAndRestart' : 'update.checkForUpdates')}
            </Button>
          )}
          {offer.replace !== 'hidden' && (
            <Button
              variant={offer.replace === 'primary' ? 'primary' : 'secondary'}
              loading={replaceBuild.isPending}
              onClick={() => replaceBuild.mutate()}
            >
              {t('auth.gate.error.replaceServer')}
            </Button>
          )}
          <Button variant="secondary" loading={isRetrying} onClick={onRetry}>
            {t('connection.reload')}
          </Button>
        </>
      }
    />
  )
}
