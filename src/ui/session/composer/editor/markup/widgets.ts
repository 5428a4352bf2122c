import { WidgetType } from '@codemirror/view'
import type { AppLinkKind } from '#common/prompts/app-links.ts'
import { createFileGlyph } from '#ui/shell/marks/file-icons/file-glyph.tsx'
import { createChipIcon } from './chip-icon.ts'
import { showChipTooltip } from './chip-tooltip.ts'
import styles from './markup.module.css'

// The editor keeps a widget's element while the new widget equals the one that drew it.

const maxTitleLength = 40

/**
 * Kept by element and not on the widget, because an equal widget that never drew the element may
 * be the one asked to destroy it.
 */
const tooltips = new WeakMap<HTMLElement, () => void>()

function createChip(icon: Element, label: string, tooltip: readonly [string, string?]): HTMLElement {
  const chip = document.createElement('span')
  chip.className = styles.chip!
  chip.append(icon, label)
  tooltips.set(chip, showChipTooltip(chip, tooltip))
  return chip
}

abstract class ChipWidget extends WidgetType {
  override destroy(chip: HTMLElement): void {
    tooltips.get(chip)?.()
  }
}

/** Draws a file's path as a chip. */
export class PathChipWidget extends ChipWidget {
  readonly path: string
  readonly label: string

  constructor(path: string, label: string) {
    super()
    this.path = path
    this.label = label
  }

  /**
   * The label counts too: without it, a path whose label changes would keep its old chip.
   */
  override eq({ path, label }: PathChipWidget): boolean {
    return path === this.path && label === this.label
  }

  toDOM(): HTMLElement {
    return createChip(createFileGlyph(this.path), this.label, [this.path])
  }
}

export interface AppLinkChip {
  kind: AppLinkKind
  address: string
  title: string
  accessibleLabel: string
}

/** Draws a link to a task, session or note as a chip. */
export class AppLinkChipWidget extends ChipWidget {
  readonly link: AppLinkChip

  constructor(link: AppLinkChip) {
    super()
    this.link = link
  }

  /**
   * Compares every field and not the object, so a new link object with the same values keeps its
   * chip.
   */
  override eq({ link: { kind, address, title, accessibleLabel } }: AppLinkChipWidget): boolean {
    const { link } = this
    return (
      kind === link.kind && address === link.address && title === link.title && accessibleLabel === link.accessibleLabel
    )
  }

  toDOM(): HTMLElement {
    const { kind, address, title, accessibleLabel } = this.link
    // The tooltip gets the whole title, as the chip may show only its beginning.
    const chip = createChip(createChipIcon(kind), shortenTitle(title), [title, address])
    chip.classList.add('cm-orvane-link-chip')
    // A plain span has no role that takes a name; as an image, the chip is read out by its label.
    chip.role = 'img'
    chip.ariaLabel = accessibleLabel
    return chip
  }
}

/** Cuts a title by code points, so that no character is broken. */
export function shortenTitle(title: string): string {
  // A title of 40 code points stays whole; one of 41 becomes its first 40 and an ellipsis.
  const characters = Array.from(title)
  return characters.length > maxTitleLength ? `${characters.slice(0, maxTitleLength).join('')}…` : title
}

export interface QuoteLabels {
  showMore: string
  showLess: string
}

const fitWatchers = new WeakMap<HTMLElement, ResizeObserver>()

/** Draws a quoted passage as a block: its first two lines, and all of it on demand. */
export class QuoteBlockWidget extends WidgetType {
  readonly text: string
  readonly labels: QuoteLabels
  readonly index: number
  readonly onClick: ((index: number) => void) | null

  constructor(text: string, labels: QuoteLabels, index: number, onClick: ((index: number) => void) | null) {
    super()
    this.text = text
    this.labels = labels
    this.index = index
    this.onClick = onClick
  }

  /**
   * `labels` and `onClick` are compared by identity, so callers have to keep them stable. A new
   * object with the same words redraws the block, and a passage that was opened closes again,
   * since that state lives only in the element.
   */
  override eq({ text, labels, index, onClick }: QuoteBlockWidget): boolean {
    return text === this.text && labels === this.labels && index === this.index && onClick === this.onClick
  }

  toDOM(): HTMLElement {
    const { text, labels, index, onClick } = this
    const block = document.createElement('div')
    block.className = styles.quote!
    block.dataset.quoteIndex = `${index}`

    const words = Object.assign(document.createElement('div'), { className: styles.quoteText, textContent: text })
    const toggle = Object.assign(document.createElement('button'), { type: 'button', className: styles.quoteToggle })
    // `aria-expanded` is also the record of the state: the click handler and `checkFit` read it
    // back.
    const setOpen = (isOpen: boolean) => {
      words.classList.toggle(styles.open!, isOpen)
      toggle.ariaExpanded = `${isOpen}`
      toggle.textContent = isOpen ? labels.showLess : labels.showMore
    }
    // The button hides only while the block is closed and nothing is cut off. An open block keeps
    // it, or it couldn't be closed again.
    const checkFit = () => {
      toggle.hidden = toggle.ariaExpanded === 'false' && words.scrollHeight <= words.clientHeight
    }
    setOpen(false)
    toggle.addEventListener('click', (event) => {
      // Otherwise the click would reach the block too and call `onClick`.
      event.stopPropagation()
      setOpen(toggle.ariaExpanded === 'false')
      checkFit()
    })
    // Checked in the next frame: the browser reports a change of size inside the observer's call as a loop.
    const watcher = new ResizeObserver(() => requestAnimationFrame(checkFit))
    watcher.observe(words)
    fitWatchers.set(block, watcher)

    if (onClick) {
      block.classList.add(styles.clickable!)
      block.addEventListener('click', () => onClick(index))
    }
    // Keeps a press on the block from moving the focus or starting a selection; clicks still
    // arrive.
    block.addEventListener('mousedown', (event) => event.preventDefault())
    block.append(words, toggle)
    return block
  }

  override destroy(block: HTMLElement): void {
    fitWatchers.get(block)?.disconnect()
  }

  override ignoreEvent(): boolean {
    return true
  }
}
