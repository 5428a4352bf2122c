/*
 * Small presentational pieces for the theme gallery: choosers between a family's themes, a card
 * for an entry that needs a newer version, polarity marks, a labelled row and a loading grid. None
 * of them keeps state. The two choosers are given the theme on show and report a pick through
 * `onPick`, so what looks pressed follows from the caller's state alone. The choosers and the
 * marks share one grouping of the themes by polarity.
 */
import type { ReactNode } from 'react'
import type { ListedTheme } from '#common/themes/files/listed-theme.ts'
import type { GalleryEntry } from '#common/themes/theme-listing.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { polarityIcons } from '../settings/theme-blocks.tsx'
import { polarities } from '../settings/tile-states.ts'
import styles from './gallery.module.css'

interface ChooserProps {
  family: GalleryEntry
  shown: ListedTheme
  onPick: (theme: ListedTheme) => void
}

/**
 * A polarity that no theme has is missing from the result, not an empty list, and the callers test
 * for that.
 */
const themesByPolarity = ({ themes }: GalleryEntry) => Object.groupBy(themes, ({ polarity }) => polarity)

export function GalleryVariantSwitch({ family, shown, onPick }: ChooserProps) {
  const t = useTranslation()
  const { dark, light } = themesByPolarity(family)
  // With a single polarity there is nothing to switch between.
  if (!dark || !light) return null
  return (
    <fieldset aria-label={t('settings.theme.gallery.variant')} className={styles.choices}>
      {polarities.map((polarity) => {
        const Icon = polarityIcons[polarity]
        const themes = { dark, light }[polarity]
        const isShown = shown.polarity === polarity
        // A press on the polarity already on show does nothing; otherwise it would throw away a
        // pick made among the pills and go back to the first theme. `themes[0]` exists because a
        // group is only made once a theme falls into it.
        return (
          <Button key={polarity} size="sm" aria-pressed={isShown} onClick={() => isShown || onPick(themes[0]!)}>
            <Icon aria-hidden />
            {t(`settings.theme.gallery.${polarity}Count`, { count: themes.length })}
          </Button>
        )
      })}
    </fieldset>
  )
}

export function GalleryThemePills({ family, shown, onPick }: ChooserProps) {
  const t = useTranslation()
  const themes = themesByPolarity(family)[shown.polarity] ?? []
  // The count is of the shown polarity only: a family of two dark themes and a light one has pills
  // while a dark one is shown and none while the light one is.
  if (themes.length < 2) return null
  const label = t(shown.polarity === 'dark' ? 'settings.theme.gallery.pillsDark' : 'settings.theme.gallery.pillsLight')
  return (
    <fieldset aria-label={label} className={styles.choices}>
      {themes.map((theme) => (
        <Button key={theme.id} size="xs" aria-pressed={theme.id === shown.id} onClick={() => onPick(theme)}>
          {theme.name}
        </Button>
      ))}
    </fieldset>
  )
}

export function GalleryNeedsNewerCard({ family: { name, author, description } }: { family: GalleryEntry }) {
  const t = useTranslation()
  return (
    <div className={styles.needsNewer}>
      <h3>{name}</h3>
      {author && <p>{t('settings.theme.gallery.by', { author })}</p>}
      {description && <p lang="en">{description}</p>}
      <p>{t('settings.theme.gallery.needsNewer')}</p>
    </div>
  )
}

export function ThemePolarityMarks({ family }: { family: GalleryEntry }) {
  const t = useTranslation()
  const themes = themesByPolarity(family)
  return polarities.map((polarity) => {
    const Icon = polarityIcons[polarity]
    const label = t(`settings.theme.mode.${polarity}`)
    // For a missing polarity this gives `undefined`, which React draws as nothing.
    return themes[polarity] && <Icon key={polarity} aria-label={label} className={styles.mark} />
  })
}

/** Stands in a `dl`. */
export const ThemeDetailRow = ({ label, value, mono }: { label: string; value: ReactNode; mono?: boolean }) => (
  <div className={styles.detailRow}>
    <dt>{label}</dt>
    <dd>{mono ? <code>{value}</code> : value}</dd>
  </div>
)

export function GalleryLoading() {
  const t = useTranslation()
  // An `output` has the status role, so the hidden text can reach screen readers while the empty
  // tiles cannot say anything.
  return (
    <output className={styles.grid}>
      <VisuallyHidden>{t('settings.theme.gallery.loading')}</VisuallyHidden>
      {Array.from({ length: 6 }, (_, index) => (
        <span key={index} className={styles.skeleton} />
      ))}
    </output>
  )
}
