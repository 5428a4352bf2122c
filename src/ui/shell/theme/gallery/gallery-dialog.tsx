/*
 * Shows the theme gallery in a dialog, either as a grid of cards or as the detail of one entry,
 * and installs and applies what is chosen there. `GalleryDialog` fetches the entries, sorts them,
 * matches them with the files in the themes folder and passes the result down. The grid and the
 * detail replace each other and are linked by `opened`, whose slug outlives the detail so that the
 * focus can return to its card. In the detail, an entry with a copy can be applied at once, while
 * any other is installed first and applied through `onInstalled`.
 */
import { ArrowLeft } from 'lucide-react'
import { useRef, useState, type KeyboardEvent } from 'react'
import type { ListedTheme, Polarity } from '#common/themes/files/listed-theme.ts'
import type { GalleryEntry, ListedFamily } from '#common/themes/theme-listing.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTheme } from '../apply/theme-provider.tsx'
import { ThemeMessagePanel } from '../settings/theme-blocks.tsx'
import { ThemePreview } from '../settings/theme-preview.tsx'
import { galleryCardVariables } from '../settings/thumbnail-colors.ts'
import { toPreviewTheme, type Appearance } from '../settings/tile-states.ts'
import { useThemeInstall } from '../settings/use-theme-install.tsx'
import type { ChooseThemes } from '../settings/use-theme-values.ts'
import {
  GalleryLoading,
  GalleryNeedsNewerCard,
  GalleryThemePills,
  GalleryVariantSwitch,
  ThemeDetailRow,
  ThemePolarityMarks,
} from './gallery-blocks.tsx'
import { useInstallGalleryTheme, useThemeGallery } from './gallery-queries.ts'
import {
  galleryGridMove,
  matchInstalledGalleryThemes,
  planGallerySlots,
  sortGalleryEntries,
  type GalleryInstallState,
} from './gallery-rules.ts'
import styles from './gallery.module.css'

interface GalleryDialogProps {
  /** What the themes folder holds. */
  files: readonly ListedFamily[]
  /**
   * Decides which slots a choice fills and whether the appearance has to change with it.
   */
  appearance: Appearance
  onChoose: ChooseThemes
  onClose: () => void
}

export function GalleryDialog({ files, appearance, onChoose, onClose }: GalleryDialogProps) {
  const t = useTranslation()
  const { data, error, refetch } = useThemeGallery(true)
  const [order, setOrder] = useState<'featured' | 'name'>('featured')
  // Going back only sets `isOpen` to false. The slug stays and reaches the grid as `returnedFrom`;
  // before any card was opened it is undefined, and the grid then moves no focus.
  const [opened, setOpened] = useState<{ slug: string; isOpen: boolean }>()
  // Until data arrives this is an empty list, which keeps the grid and its order buttons out of
  // the dialog.
  const entries = sortGalleryEntries(data ?? [], order, new Intl.Collator(t.locale).compare)
  const installed = matchInstalledGalleryThemes(entries, files)
  // The entry is looked up in the current list, not stored, so the detail follows a refetch. If
  // its slug is gone from the list, `find` gives undefined and the dialog falls back to the grid.
  const detail = opened?.isOpen && entries.find(({ slug }) => slug === opened.slug)

  // Data wins over an error: when a later fetch fails, the entries already loaded stay on show,
  // and the error panel appears only if there are none to fall back on.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent dismissOnInteractOutside aria-describedby={undefined} className={styles.dialog}>
        <DialogHeader>
          <DialogTitle>{t('settings.theme.gallery.title')}</DialogTitle>
        </DialogHeader>
        {!data && !error && <GalleryLoading />}
        {!data && error && (
          <ThemeMessagePanel alert title={t('settings.theme.gallery.failed')}>
            <p>{error.message}</p>
            <Button onClick={() => void refetch()}>{t('settings.theme.tryAgain')}</Button>
          </ThemeMessagePanel>
        )}
        {data?.length === 0 && (
          <ThemeMessagePanel title={t('settings.theme.gallery.empty')}>
            <Button onClick={onClose}>{t('common.close')}</Button>
          </ThemeMessagePanel>
        )}
        {detail && (
          <GalleryDetail
            entry={detail}
            copy={installed.get(detail.slug)}
            appearance={appearance}
            onChoose={onChoose}
            onBack={() => setOpened({ slug: detail.slug, isOpen: false })}
          />
        )}
        {!detail && entries.length > 0 && (
          <>
            <fieldset aria-label={t('settings.theme.gallery.order')} className={styles.choices}>
              {(['featured', 'name'] as const).map((each) => (
                <Button key={each} size="xs" aria-pressed={order === each} onClick={() => setOrder(each)}>
                  {t(`settings.theme.gallery.order.${each}`)}
                </Button>
              ))}
            </fieldset>
            <GalleryGrid
              entries={entries}
              installed={installed}
              returnedFrom={opened?.slug}
              onOpen={(slug) => setOpened({ slug, isOpen: true })}
            />
          </>
        )}
      </DialogContent>
    </Dialog>
  )
}

/**
 * Has to be one constant function. React calls a ref callback again whenever its identity changes,
 * so an inline one would pull the focus back at each render. On unmount it gets null and does
 * nothing.
 */
const focusOnMount = (element: HTMLElement | null) => element?.focus()

/**
 * Falls back to the first theme of the other polarity, so the result is undefined only for an
 * entry without themes.
 */
const pickTheme = ({ themes }: GalleryEntry, preferred: Polarity): ListedTheme | undefined =>
  themes.find(({ polarity }) => polarity === preferred) ?? themes[0]

interface GalleryGridProps {
  entries: readonly GalleryEntry[]
  installed: ReadonlyMap<string, GalleryInstallState>
  returnedFrom: string | undefined
  onOpen: (slug: string) => void
}

/** One tab stop; the arrow keys move between the cards. */
function GalleryGrid({ entries, installed, returnedFrom, onOpen }: GalleryGridProps) {
  const t = useTranslation()
  const { polarity } = useTheme()
  const grid = useRef<HTMLUListElement>(null)
  // Starts at the card the user came back from, so the tab stop and the restored focus agree.
  const [focused, setFocused] = useState(returnedFrom)
  // An entry without themes gets no card, and one that needs a newer version is listed after the
  // cards instead. The indexes below therefore count `cards`, not `entries`.
  const cards = entries.flatMap((entry) => {
    const theme = pickTheme(entry, polarity)
    return theme && !entry.needsNewerOrvane ? [{ entry, theme: toPreviewTheme(theme) }] : []
  })
  // `findIndex` gives -1 while no card has had the focus, or when the focused one has left the
  // list. Raising that to 0 keeps one card reachable with the Tab key.
  const tabStop = Math.max(
    cards.findIndex(({ entry }) => entry.slug === focused),
    0,
  )
  const move = (event: KeyboardEvent, index: number) => {
    // Measured at each key press, because the number of columns can change with the width. The
    // computed value of a laid-out grid has one size for each column, so `200px 200px 200px`
    // counts as 3.
    const columns = getComputedStyle(grid.current!).gridTemplateColumns.split(' ').length
    const target = galleryGridMove(event.key, index, cards.length, columns)
    // Without a target the event keeps its default action, so Tab and Enter work as usual. With
    // one, the default is stopped to keep the arrow keys from scrolling as well.
    if (target === undefined) return
    event.preventDefault()
    // Button n is card n only while each card holds exactly one button and the cards come before
    // the entries that need a newer version.
    grid.current!.querySelectorAll('button')[target]?.focus()
  }
  return (
    <ul ref={grid} className={styles.grid}>
      {cards.map(({ entry, theme }, index) => {
        const state = installed.get(entry.slug)?.state
        return (
          <li key={entry.slug}>
            <button
              ref={entry.slug === returnedFrom ? focusOnMount : undefined}
              type="button"
              tabIndex={index === tabStop ? 0 : -1}
              className={styles.card}
              style={galleryCardVariables(theme)}
              onFocus={() => setFocused(entry.slug)}
              onKeyDown={(event) => move(event, index)}
              onClick={() => onOpen(entry.slug)}
            >
              <ThemePreview preview={{ kind: 'single', theme }} />
              <span className={styles.caption}>
                <span className={styles.name}>{entry.name}</span>
                {state && <span className={styles.state}>{t(`settings.theme.gallery.state.${state}`)}</span>}
                <ThemePolarityMarks family={entry} />
              </span>
            </button>
          </li>
        )
      })}
      {entries
        .filter(({ needsNewerOrvane }) => needsNewerOrvane)
        .map((entry) => (
          <li key={entry.slug}>
            <GalleryNeedsNewerCard family={entry} />
          </li>
        ))}
    </ul>
  )
}

interface GalleryDetailProps extends Pick<GalleryDialogProps, 'appearance' | 'onChoose'> {
  entry: GalleryEntry
  copy: GalleryInstallState | undefined
  onBack: () => void
}

function GalleryDetail({ entry, copy, appearance, onChoose, onBack }: GalleryDetailProps) {
  const t = useTranslation()
  const { polarity } = useTheme()
  // Read once, at mount, so a later change of the page's polarity does not undo a pick. The way to
  // another entry leads through the grid, which unmounts this component, so the state starts anew
  // for each one. The `!` rests on cards being made only for entries that have a theme.
  const [shown, setShown] = useState(() => pickTheme(entry, polarity)!)
  const { install, isInstalling, dialog } = useThemeInstall()
  const { mutateAsync } = useInstallGalleryTheme()
  const { slug, name, author, description } = entry

  const apply = () => {
    // The first theme of each polarity is taken, and that shall be the one on show.
    const themes = [shown, ...entry.themes.filter(({ id }) => id !== shown.id)]
    // With dark themes A and B, a light C, and B on show, the list reads B, A, C. Under the system
    // appearance the plan then fills the dark slot with B, where the family's own order would have
    // given A, and the light slot with C.
    const plan = planGallerySlots(shown, { themes }, appearance)
    // The key is left out altogether when the plan asks for no change of appearance.
    onChoose({ ...plan.slots, ...(plan.appearance && { appearance: plan.appearance }) })
    const title =
      plan.label === 'named'
        ? t('settings.theme.gallery.applied.named', { name: shown.name })
        : t(`settings.theme.gallery.applied.${plan.label}`)
    toast.success({ id: 'gallery-theme-applied', title })
  }
  // The slug serves as the key here and in `isInstalling`, which ties the loading marks to this
  // entry. `run` passes the `replace` it is given on to the mutation, and `apply` is handed over
  // as `onInstalled` instead of being called here.
  const installAndApply = () =>
    install({ key: slug, name, run: (replace) => mutateAsync({ slug, replace }), onInstalled: apply })

  // The back button takes the focus at mount, since the card that had it left with the grid. A
  // copy makes the main button apply without installing, even if that copy is outdated or
  // modified; a second button then offers to install the entry again.
  return (
    <div className={styles.detail}>
      <Button ref={focusOnMount} variant="ghost" size="sm" className={styles.back} onClick={onBack}>
        <ArrowLeft aria-hidden />
        {t('settings.theme.gallery.back')}
      </Button>
      <div className={styles.largePreview}>
        <ThemePreview preview={{ kind: 'single', theme: toPreviewTheme(shown) }} />
      </div>
      <div className={styles.facts}>
        <h3>{name}</h3>
        {description && <p lang="en">{description}</p>}
        <GalleryVariantSwitch family={entry} shown={shown} onPick={setShown} />
        <GalleryThemePills family={entry} shown={shown} onPick={setShown} />
        <dl>
          {author && <ThemeDetailRow label={t('settings.theme.gallery.author')} value={author} />}
          {copy && <ThemeDetailRow label={t(`settings.theme.gallery.state.${copy.state}`)} value={copy.file} mono />}
        </dl>
        <div className={styles.choices}>
          <Button variant="primary" loading={!copy && isInstalling(slug)} onClick={copy ? apply : installAndApply}>
            {copy ? t('settings.theme.use', { name }) : t('settings.theme.gallery.installAndUse')}
          </Button>
          {copy && copy.state !== 'installed' && (
            <Button loading={isInstalling(slug)} onClick={installAndApply}>
              {t(copy.state === 'outdated' ? 'settings.theme.update' : 'settings.theme.replace')}
            </Button>
          )}
        </div>
      </div>
      {dialog}
    </div>
  )
}
