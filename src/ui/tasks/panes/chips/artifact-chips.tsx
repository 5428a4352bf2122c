/*
 * Draws the artifacts of an agent as chips in a row, as rows of a fold list for those without
 * room, and as a counter for the folded ones. Chip and row share a hover card, a context menu and
 * the hook that holds the card back after a press. Whether a card is open is kept by the parent
 * through `open` and `onOpenChange`; only the suppression is local to each chip or row.
 */
import { Copy, ExternalLink, PanelsTopLeft } from 'lucide-react'
import { useState, type ReactElement, type Ref } from 'react'
import { HideFromStage, ShowFromStage } from '#ui/components/fit/fit-stage.tsx'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
} from '#ui/components/menus/context-menu.tsx'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '#ui/components/surfaces/hover-cards.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './chips.module.css'

/** Something that an agent has published. */
export interface ArtifactLink {
  url: string
  title: string
}

/** Cards of artifacts take each other's place. */
const artifactCards = 'artifacts'

/**
 * The child itself becomes the trigger through `asChild`, so it must be a single element that
 * takes a ref and event handlers, here a button. Copying is disabled where the clipboard isn't
 * available, and a failed copy is logged.
 */
function ArtifactContextMenu({ link, children }: { link: ArtifactLink; children: ReactElement }) {
  const t = useTranslation()
  const { available, copy } = useCopiedFlag()
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuItem onSelect={() => openExternalAddress(link.url)}>
          <ExternalLink aria-hidden className={iconClass()} />
          {t('chat.artifact.open')}
        </ContextMenuItem>
        <ContextMenuItem
          shortcut="copy"
          disabled={!available}
          onSelect={() => logFailure('copying a link', copy(link.url))}
        >
          <Copy aria-hidden className={iconClass()} />
          {t('chat.artifact.copyLink')}
        </ContextMenuItem>
      </ContextMenuContent>
    </ContextMenu>
  )
}

interface ArtifactProps {
  link: ArtifactLink
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** After a press, the card stays away until the pointer comes back. */
function useSuppressedCard({ link, open, onOpenChange }: ArtifactProps) {
  // Suppression is kept apart from `open`, because the hover card may ask to open again while the
  // pointer still rests on the button. The card shows only if the parent says open and nothing
  // holds it back: `open` true with `isSuppressed` true stays shut.
  const [isSuppressed, suppress] = useState(false)
  return {
    card: { open: open && !isSuppressed, onOpenChange, openDelay: 300, closeDelay: 150, group: artifactCards },
    // The card is held back and closed before the address opens, so it isn't left standing when
    // the person returns to the page.
    press: () => {
      suppress(true)
      onOpenChange(false)
      openExternalAddress(link.url)
    },
    // Leaving with the pointer lifts the suppression, so the next hover shows the card again. A
    // button that uses `press` must therefore wire up `leave` as well, or its card would stay away
    // for good.
    leave: () => suppress(false),
  }
}

/**
 * Without a `side` the prop is left out altogether, so the card keeps its default placement. Fold
 * rows pass `left`.
 */
const ArtifactCard = ({ link, side }: { link: ArtifactLink; side?: 'left' }) => (
  <HoverCardContent aria-label={link.title} className={styles.card} {...(side && { side })}>
    <strong>{link.title}</strong>
    <span>{link.url}</span>
  </HoverCardContent>
)

/**
 * `chipRef` is split off because it belongs to the button; the rest goes to the hook unchanged.
 * `aria-pressed` follows the parent's `open`, not whether the card is in fact visible, so the two
 * differ while the card is suppressed.
 */
export function ArtifactChip({ chipRef, ...props }: ArtifactProps & { chipRef?: Ref<HTMLButtonElement> }) {
  const t = useTranslation()
  const { link, open } = props
  const { card, press, leave } = useSuppressedCard(props)
  return (
    <HoverCard {...card}>
      <HoverCardTrigger>
        <ArtifactContextMenu link={link}>
          <button
            ref={chipRef}
            type="button"
            aria-pressed={open}
            aria-label={t('dashboard.preview.chip.artifactAria', { title: link.title })}
            className={styles.chip}
            onClick={press}
            onPointerLeave={leave}
          >
            <PanelsTopLeft aria-hidden className={iconClass('sm')} />
            <span className={styles.title}>{link.title}</span>
          </button>
        </ArtifactContextMenu>
      </HoverCardTrigger>
      <ArtifactCard link={link} />
    </HoverCard>
  )
}

/**
 * The row takes two open states: `open` is that of its own card, `listOpen` that of the list
 * around it.
 */
interface ArtifactFoldRowProps extends ArtifactProps {
  /** The list in which it stands. */
  listOpen: boolean
  onDismissFold: () => void
}

/** An artifact for whose chip there was no room. */
export function ArtifactFoldRow({ listOpen, onDismissFold, ...props }: ArtifactFoldRowProps) {
  const { link } = props
  const { card, press, leave } = useSuppressedCard(props)
  // A closed list disables the card, so that a row that is on its way out can't open one.
  return (
    <HoverCard {...card} disabled={!listOpen}>
      <HoverCardTrigger>
        <ArtifactContextMenu link={link}>
          <button
            type="button"
            className={styles.foldRow}
            onPointerLeave={leave}
            onClick={() => {
              // The list is dismissed first, then the artifact opens as it does from a chip.
              onDismissFold()
              press()
            }}
          >
            <PanelsTopLeft aria-hidden className={iconClass('sm')} />
            {link.title}
          </button>
        </ArtifactContextMenu>
      </HoverCardTrigger>
      <ArtifactCard link={link} side="left" />
    </HoverCard>
  )
}

/** Fewer chips than this fold one by one. */
const foldSize = 3
const mostShown = 9

interface FoldCounterProps {
  /** The chips that are folded now; at least one. */
  count: number
  /** The chips that can fold. */
  foldable: number
  /** The shedding step of the row at which the first chip folds. */
  firstFold: number
}

/** How many chips are folded. Where several fold at once, the row's width decides between two counts. */
export function FoldCounter({ count, foldable, firstFold }: FoldCounterProps) {
  const t = useTranslation()
  const text = (shown: number) => t('dashboard.preview.chip.more', { count: shown })
  // With one or two chips that can fold, the given count is shown as it is, and the width of the
  // row plays no part.
  if (foldable < foldSize) return <span>{text(count)}</span>
  // This is the step at which the third chip would fold if they went one by one. With `firstFold`
  // 4 the steps are 4, 5 and 6, so `step` is 4 + 3 - 1 = 6. From there on the text names at least
  // 3, even if `count` is still lower.
  const step = firstFold + foldSize - 1
  return (
    <>
      <HideFromStage at={step}>{text(Math.min(count, mostShown))}</HideFromStage>
      <ShowFromStage at={step}>{text(Math.max(count, foldSize))}</ShowFromStage>
    </>
  )
}
