/*
 * Builds the appearance page: the mode choice, the built-in themes, the person's own themes and
 * the bound host's offers. The listing from the query becomes families, these become a catalog by
 * id, and values, tiles and offers are all worked out from that catalog. One installer serves the
 * offers and the tile updates, so the page draws its dialog once. Rescanning and removing don't
 * touch the families directly: they have the list query read again, and the page follows from its
 * result.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { LayoutGrid } from 'lucide-react'
import { useId, useMemo, useRef, useState } from 'react'
import { themeModes } from '#contract/settings/choices.ts'
import type { ThemeListing } from '#common/themes/theme-listing.ts'
import { RadioGroup, RadioOption } from '#ui/components/inputs/radio-groups.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { RefreshButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { settingAnchorId } from '#ui/foundation/settings/settings-entries.ts'
import { GalleryDialog } from '../gallery/gallery-dialog.tsx'
import { builtInFamilies, reuseThemeFamilies, separateTakenThemes } from '../list/theme-families.ts'
import type { PageThemeFamily } from '../list/theme-families.ts'
import { rereadUserThemes, userThemesQuery, useThemeCapabilities } from '../list/theme-queries.ts'
import { buildThemeSources, type ThemeSource } from '../list/theme-sources.ts'
import { themesBridge } from '../list/themes-bridge.ts'
import { ThemeActionTile, ThemeFolderButton, ThemeMessagePanel } from './theme-blocks.tsx'
import { HostOffers, useThemeOffers } from './theme-offers.tsx'
import styles from './theme-settings.module.css'
import { ThemeTile } from './theme-tile.tsx'
import { themeTileStates } from './tile-states.ts'
import { useThemeInstall } from './use-theme-install.tsx'
import { useThemeValues } from './use-theme-values.ts'

export function ThemeSettings() {
  const t = useTranslation()
  const id = useId()
  const { data: listing, error, refetch } = useQuery(userThemesQuery(useBackendClient()))
  const families = useThemeFamilies(listing)
  // Depends on the identity of `families`, so it is rebuilt only when `useThemeFamilies` returns a
  // new array. The person's themes come after the built-in ones, and a later entry would win if
  // two had the same id.
  const catalog = useMemo(
    () => new Map([...builtInFamilies, ...families].flatMap(({ themes }) => themes.map((theme) => [theme.id, theme]))),
    [families],
  )
  const [values, choose] = useThemeValues(catalog)
  // Undefined until read, which holds back the gallery tile and the text for an empty list.
  const capabilities = useThemeCapabilities()
  const installer = useThemeInstall()
  const offers = useThemeOffers(listing, catalog, installer)
  const isCompact = useCompactLayout()
  const [isGalleryOpen, setGalleryOpen] = useState(false)
  // Names the file whose removal is being confirmed; undefined means that no dialog is open.
  const [fileToRemove, setFileToRemove] = useState<string>()
  // Takes the focus after a removal, since the tile that had it may be gone. The heading's
  // `tabIndex` of -1 lets it be focused from code without making it a tab stop.
  const yoursHeading = useRef<HTMLHeadingElement>(null)

  // Serves both groups. The offers are looked up by the tile's file, so a tile shows an update
  // whether it comes from the host or from the gallery.
  const drawTiles = (shown: readonly PageThemeFamily[], group: ThemeSource['group']) =>
    themeTileStates(buildThemeSources(shown, group), values, catalog).map((state) => (
      <ThemeTile
        key={state.tile.id}
        state={state}
        appearance={values.appearance}
        update={offers.findUpdate(state.tile.file)}
        onChoose={choose}
        onRemove={setFileToRemove}
      />
    ))
  // Drawn ahead of the markup because the help text depends on the number of tiles. No tiles
  // although there are families gets a different message from having no families at all.
  const yours = drawTiles(families, 'yours')

  return (
    <>
      <div className={styles.column}>
        <section id={settingAnchorId('appearance.mode')}>
          <RadioGroup layout="row" aria-label={t('settings.theme.appearance')}>
            {themeModes.map((mode) => (
              <RadioOption
                key={mode}
                name={id}
                title={t(`settings.theme.mode.${mode}`)}
                checked={values.appearance === mode}
                onChange={() => choose({ appearance: mode })}
              />
            ))}
          </RadioGroup>
          <p className={styles.help}>{t(`settings.theme.modeHelp.${values.appearance}`)}</p>
        </section>
        <section id={settingAnchorId('appearance.dark-theme')} aria-labelledby={`${id}-built-in`}>
          <h4 id={`${id}-built-in`}>{t('settings.theme.builtIn')}</h4>
          <ul id={settingAnchorId('appearance.light-theme')} className={styles.tiles}>
            {drawTiles(builtInFamilies, 'built-in')}
          </ul>
        </section>
        <section aria-labelledby={`${id}-yours`}>
          <header>
            <h4 id={`${id}-yours`} ref={yoursHeading} tabIndex={-1}>
              {t('settings.theme.yours')}
            </h4>
            <RescanButton />
            <ThemeFolderButton />
          </header>
          {error && (
            <ThemeMessagePanel alert title={t('settings.theme.listFailed')}>
              <p>{error.message}</p>
              <Button onClick={() => void refetch()}>{t('settings.theme.tryAgain')}</Button>
            </ThemeMessagePanel>
          )}
          {listing && capabilities && yours.length === 0 && (
            <p className={styles.help}>
              {families.length > 0
                ? t('settings.theme.noneForAppearance')
                : t('settings.theme.none', { folder: capabilities.folder })}
            </p>
          )}
          <ul className={styles.tiles}>
            {yours}
            {capabilities?.gallery && (
              <li className={isCompact ? styles.wholeRow : undefined}>
                <ThemeActionTile
                  icon={LayoutGrid}
                  label={t('settings.theme.gallery.browse')}
                  form={isCompact ? 'list' : 'grid'}
                  onSelect={() => setGalleryOpen(true)}
                />
              </li>
            )}
          </ul>
        </section>
        <HostOffers offers={offers} />
      </div>
      {isGalleryOpen && (
        <GalleryDialog
          files={listing?.families ?? []}
          appearance={values.appearance}
          onChoose={choose}
          onClose={() => setGalleryOpen(false)}
        />
      )}
      {fileToRemove !== undefined && (
        <RemoveDialog
          file={fileToRemove}
          onClose={() => setFileToRemove(undefined)}
          onRemoved={() => requestAnimationFrame(() => yoursHeading.current?.focus())}
        />
      )}
      {installer.dialog}
    </>
  )
}

/**
 * Derives the families from the listing and keeps the previous ones, so that `reuseThemeFamilies`
 * can work from them on each new listing. While no listing is there, the last known families stay,
 * or an empty array at first.
 */
function useThemeFamilies(listing: ThemeListing | undefined): PageThemeFamily[] {
  const [known, setKnown] = useState<{ listing?: ThemeListing; families: PageThemeFamily[] }>({ families: [] })
  // This comparison also ends the render loop: `setKnown` below makes React render again at once,
  // and that second pass finds the same listing and returns here.
  if (!listing || listing === known.listing) return known.families
  const families = reuseThemeFamilies(separateTakenThemes(listing).families, known.families)
  // Set during the render and not in an effect, so the children aren't first drawn with the old
  // families.
  setKnown({ listing, families })
  return families
}

/** For what no watcher sees, such as the target of a link. */
function RescanButton() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const { mutate, isPending } = useMutation({
    // As with the list, the back end steps in only where there is no bridge; a failed rescan
    // through the bridge goes to `onError`.
    mutationFn: () => themesBridge()?.rescan() ?? app.rescanUserThemes(),
    // Returning the promise keeps the button busy until the list has been read again, not just
    // until the rescan is done.
    onSuccess: () => rereadUserThemes(queryClient),
    onError: (cause) => toast.error({ title: t('settings.theme.listFailed'), cause }),
  })
  return <RefreshButton label={t('settings.theme.rescan')} fetching={isPending} onClick={() => mutate()} />
}

/**
 * Asks before a theme file is removed. A failure shows a toast and leaves the dialog open, because
 * only success closes it, so the person can try again or cancel.
 */
function RemoveDialog({ file, onClose, onRemoved }: { file: string; onClose: () => void; onRemoved: () => void }) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  // Until the capabilities are read this is undefined, and the dialog uses the text for a machine
  // without a trash.
  const hasTrash = useThemeCapabilities()?.trash
  const { mutate, isPending } = useMutation({
    async mutationFn() {
      await (themesBridge()?.trash(file) ?? app.trashUserThemeFile(file))
      // Part of the mutation on purpose: `onSuccess` waits for the reread, so the dialog stays
      // pending until the list is up to date and the focus moves afterwards.
      await rereadUserThemes(queryClient)
    },
    onError: (cause) => toast.error({ title: t('settings.theme.removeFailed', { file }), cause }),
    onSuccess() {
      // Closing comes first. The page's `onRemoved` then waits for the next animation frame before
      // it focuses the heading, which gives the dialog time to leave the page.
      onClose()
      onRemoved()
    },
  })
  return (
    <ConfirmDialog
      open
      destructive
      title={t('settings.theme.removeTitle', { file })}
      description={t(hasTrash ? 'settings.theme.removeToTrash' : 'settings.theme.removeToFolder')}
      confirmLabel={t('settings.theme.remove')}
      pending={isPending}
      onConfirm={() => mutate()}
      onClose={onClose}
    />
  )
}
