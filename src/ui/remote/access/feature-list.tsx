/*
 * Renders translated benefits as a ticked list, in the order of a fixed table. With `compact` set,
 * the rows whose own flag is false drop out, so two of the four remain.
 */
import { Check } from 'lucide-react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './access.module.css'

/**
 * `compact: true` keeps a row in both forms of the list. The message key is also the React key of
 * the row, so it may not occur twice.
 */
const features: readonly { key: PlainMessageKey; compact: boolean }[] = [
  { key: 'remoteAccess.feature.follow', compact: true },
  { key: 'remoteAccess.feature.answer', compact: true },
  { key: 'remoteAccess.feature.notices', compact: false },
  { key: 'remoteAccess.feature.private', compact: false },
]

/** What a paired phone is good for. */
export function RemoteAccessFeatureList({ compact = false, className }: { compact?: boolean; className?: string }) {
  const t = useTranslation()
  return (
    <ul className={mergeClassNames(styles.features, className)}>
      {features
        .filter((feature) => feature.compact || !compact)
        .map(({ key }) => (
          <li key={key}>
            <Check aria-hidden className={iconClass('sm')} />
            {t(key)}
          </li>
        ))}
    </ul>
  )
}
