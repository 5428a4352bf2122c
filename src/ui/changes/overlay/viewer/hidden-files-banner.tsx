/*
 * Renders a status line naming the folders whose new files are left out of the view, with a button
 * that brings them in. An empty list renders nothing. The folder counts choose between two texts:
 * one with a total, one without.
 */
import { Info } from 'lucide-react'
import { foldersText } from '#ui/changes/panel/list/list-header.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './viewer.module.css'

interface HiddenFilesBannerProps {
  /** A null count: nobody counted. */
  folders: readonly { path: string; fileCount: number | null }[]
  onShow: () => void
  /** The button had the focus, and goes away. */
  moveFocus: () => void
}

/** Says that some new files are missing from what is shown. */
export function HiddenFilesBanner({ folders, onShow, moveFocus }: HiddenFilesBannerProps) {
  const t = useTranslation()
  if (folders.length === 0) return null
  const named = foldersText(t, folders)
  const count = folders.reduce((sum, { fileCount }) => sum + (fileCount ?? 0), 0)
  // One null makes the total unusable: counts of 3 and null add up to 3 above, but this is false,
  // so the text without a number is shown.
  const isCounted = folders.every(({ fileCount }) => fileCount !== null)
  return (
    <div role="status" className={styles.banner}>
      <Info aria-hidden className={iconClass('sm')} />
      <span>
        {isCounted
          ? t('changesOverlay.untrackedHidden.banner', {
              count,
              countText: count.toLocaleString(t.locale),
              folders: named,
            })
          : t('changesOverlay.untrackedHidden.bannerUncounted', { folders: named })}
      </span>
      <Button
        size="xs"
        onClick={({ currentTarget }) => {
          // Asked before `onShow`, which can take the button away and its focus with it.
          const hadFocus = document.activeElement === currentTarget
          onShow()
          if (hadFocus) moveFocus()
        }}
      >
        {t('changesOverlay.untrackedHidden.show')}
      </Button>
    </div>
  )
}
