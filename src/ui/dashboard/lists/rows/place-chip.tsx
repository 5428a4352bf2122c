/*
 * Draws an icon and a translated label for the place in which a search found its words; the place
 * alone picks both.
 */
import { File, Link, MessagesSquare, NotebookText } from 'lucide-react'
import type { Translator } from '#contract/messages/translator.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import type { SearchPlace } from '#common/task-query/search-request.ts'
import styles from './rows.module.css'

/**
 * The `Record` type demands an icon for each place, so a new place doesn't compile until it has
 * one here.
 */
const placeIcons: Record<SearchPlace, IconComponent> = {
  notes: NotebookText,
  files: File,
  links: Link,
  chats: MessagesSquare,
}

/** Says where the words of a search stand, so that the row doesn't look like a wrong hit. */
export function PlaceChip({ place, t }: { place: SearchPlace; t: Translator }) {
  const Icon = placeIcons[place]
  // The place is part of the message key: `notes` reads `dashboard.row.foundIn.notes`.
  const label = t(`dashboard.row.foundIn.${place}`)
  return (
    <TruncationTooltip content={label} measureSelector="span">
      <span className={styles.place}>
        <Icon aria-hidden className={iconClass('sm')} />
        <span>{label}</span>
      </span>
    </TruncationTooltip>
  )
}
