/*
 * Renders parts of a share preview, each cut to a fixed size so that a large snapshot stays
 * readable. Both parts say in words when something was left out, so a cut never passes for the
 * whole.
 */
import type { ReactNode } from 'react'
import { clipText } from '#common/text/clip-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './sharing.module.css'

/** In characters. */
const maxShownLength = 1_200
const maxShownItems = 8

interface PreviewSectionProps<Item> {
  label: string
  /** All of them. Without it, the section is no list. */
  items: readonly Item[]
  renderItem: (item: Item, index: number) => ReactNode
}

/**
 * With 11 items the heading says 11, the first 8 are rendered and the closing line counts the
 * other 3. The nodes go in as renderItem returns them, so it must set a key on each.
 */
export function PreviewSection<Item>({ label, items, renderItem }: PreviewSectionProps<Item>) {
  const t = useTranslation()
  const count = items.length
  return (
    <section className={styles.section}>
      <h3>
        {label} ({count})
      </h3>
      {count === 0 && <p className={styles.quiet}>{t('taskSharing.empty')}</p>}
      {items.slice(0, maxShownItems).map(renderItem)}
      {count > maxShownItems && (
        <p className={styles.quiet}>{t('taskSharing.more', { count: count - maxShownItems })}</p>
      )}
    </section>
  )
}

export function TruncatedPreviewText({ text }: { text: string }) {
  const t = useTranslation()
  const isLong = text.length > maxShownLength
  return (
    <>
      <p className={styles.text}>{isLong ? `${clipText(text, maxShownLength)}…` : text}</p>
      {isLong && <p className={styles.quiet}>{t('taskSharing.contentTruncated')}</p>}
    </>
  )
}
