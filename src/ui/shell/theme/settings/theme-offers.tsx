/*
 * Gathers what the bound host and the gallery can offer this computer, and draws the host's part
 * as a section. The hook judges the host's families against the local listing, gives each offer an
 * action that runs through the shared installer, and indexes the updates by local file. The tiles
 * of the settings page look their update up in that index, while `HostOffers` lists what the host
 * has.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useId } from 'react'
import type { ThemeListing } from '#common/themes/theme-listing.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTheme } from '../apply/theme-provider.tsx'
import { useInstallGalleryTheme, useThemeGallery } from '../gallery/gallery-queries.ts'
import { matchInstalledGalleryThemes } from '../gallery/gallery-rules.ts'
import {
  boundHostThemesQuery,
  hostOwnedThemesQuery,
  installThemeFromHost,
  useThemeCapabilities,
} from '../list/theme-queries.ts'
import { findBoundHost } from '../list/themes-bridge.ts'
import { hostThemeOffers, type HostThemeOffer } from './host-offers.ts'
import { ThemeMessagePanel, ThemeUpdateButton, type ThemeUpdateOffer } from './theme-blocks.tsx'
import { ThemePreview } from './theme-preview.tsx'
import styles from './theme-settings.module.css'
import type { ThemeCatalog } from './tile-states.ts'
import type { ThemeInstaller } from './use-theme-install.tsx'

interface ThemeOffers {
  host: string
  ofHost: (HostThemeOffer & { action: ThemeUpdateOffer })[]
  hostError: Error | null
  retryHost: () => void
  /** What the host or the gallery has that is newer than a file here. */
  findUpdate: (file: string | undefined) => ThemeUpdateOffer | undefined
}

/** What the bound host and the gallery have for this computer. */
export function useThemeOffers(
  listing: ThemeListing | undefined,
  catalog: ThemeCatalog,
  { install, isInstalling }: ThemeInstaller,
): ThemeOffers {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { polarity } = useTheme()
  const bound = findBoundHost()
  const host = bound?.name ?? ''
  // Without a bound host the connection id is undefined, which keeps this query off.
  const onHost = useQuery(boundHostThemesQuery(client, bound?.connectionId, true))
  const { data: owned } = useQuery({ ...hostOwnedThemesQuery(), enabled: bound !== undefined })
  const files = listing?.families ?? []
  // The gallery is asked only if the machine supports it and there is at least one family that
  // could be outdated.
  const { data: entries = [] } = useThemeGallery(useThemeCapabilities()?.gallery === true && files.length > 0)
  const { mutateAsync: installFromGallery } = useInstallGalleryTheme()

  // Waits for the owned files too. Judged without them, a copy that came from the host would pass
  // for the person's own and get `newer` or `differs` in place of `update`.
  const hostOffers =
    onHost.data && listing && owned
      ? hostThemeOffers(onHost.data.families, listing, (id) => catalog.get(id), polarity, owned)
      : []
  const ofHost = hostOffers.map((offer) => {
    const { file, name, version } = offer
    // The key given to `install` must be the one that `isInstalling` is asked about, or the button
    // wouldn't show its progress. Host offers use the file and gallery entries the slug.
    const update = () =>
      install({
        key: file,
        name,
        run: (replace) => installThemeFromHost(client, queryClient, file, replace),
        // The owned files are cached with no expiry, so they must be invalidated here for the new
        // file to count as one from the host.
        onInstalled: () => void queryClient.invalidateQueries({ queryKey: queryKeys.hostOwnedThemes() }),
      })
    return { ...offer, action: { host, version, isUpdating: isInstalling(file), update } }
  })

  // Keyed by the local file, which can differ from the host's file name.
  const updates = new Map<string | undefined, ThemeUpdateOffer>()
  const installed = matchInstalledGalleryThemes(entries, files)
  for (const { slug, name } of entries) {
    const copy = installed.get(slug)
    // Entries that aren't installed, or whose copy is in another state, give no update.
    if (copy?.state !== 'outdated') continue
    const update = () => install({ key: slug, name, run: (replace) => installFromGallery({ slug, replace }) })
    updates.set(copy.file, { isUpdating: isInstalling(slug), update })
  }
  // Runs after the gallery loop, so for a file that both can update, the host's offer replaces the
  // gallery's.
  for (const { status, local, action } of ofHost) if (local && isUpdate(status)) updates.set(local.file, action)

  return {
    host,
    ofHost,
    hostError: onHost.error,
    // The host query doesn't retry by itself, so the person needs this after a failure.
    retryHost: () => void onHost.refetch(),
    findUpdate: (file) => updates.get(file),
  }
}

/**
 * `older` and `differs` also have a local copy but count as replacements, so they put no update on
 * a tile.
 */
const isUpdate = (status: HostThemeOffer['status']) => status === 'update' || status === 'newer'

/**
 * Shows nothing unless there is an offer or an error. An update gets the update button, `install`
 * an install button, and `older` and `differs` a replace button. A `clash` is explained in text
 * but has no button.
 */
export function HostOffers({ offers: { host, ofHost, hostError, retryHost } }: { offers: ThemeOffers }) {
  const t = useTranslation()
  const headingId = useId()
  if (ofHost.length === 0 && !hostError) return null
  return (
    <section aria-labelledby={headingId}>
      <h2 id={headingId}>{t('settings.theme.onHost', { host })}</h2>
      {hostError && (
        <ThemeMessagePanel alert title={t('settings.theme.listFailed')}>
          <p>{hostError.message}</p>
          <Button onClick={retryHost}>{t('settings.theme.tryAgain')}</Button>
        </ThemeMessagePanel>
      )}
      <ul className={styles.offers}>
        {ofHost.map(({ file, name, preview, status, action }) => (
          <li key={file}>
            <ThemePreview preview={preview} scale={0.4} />
            <div>
              <h3>{name}</h3>
              <p className={styles.help}>{t(`settings.theme.offer.${status}`)}</p>
            </div>
            {isUpdate(status) && <ThemeUpdateButton offer={action} name={name} variant="row" />}
            {!isUpdate(status) && status !== 'clash' && (
              <Button size="sm" loading={action.isUpdating} onClick={action.update}>
                {t(status === 'install' ? 'settings.theme.install' : 'settings.theme.replace')}
              </Button>
            )}
          </li>
        ))}
      </ul>
    </section>
  )
}
