/*
 * Wraps code in a context menu that offers copying the selected text and commenting on it. A
 * secondary click first runs `prepare`, which decides whether the menu opens at all and stores why
 * a comment can't be written, if so. The items are then drawn from that stored reason and from the
 * current selection, so both entries depend on the state of the code at the click.
 */
import { useState, type ReactNode, type SyntheticEvent } from 'react'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
} from '#ui/components/menus/context-menu.tsx'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { comparePositions } from '../code/code-documents.ts'
import { isInCodeText } from '../code/rows/drawn-lines.ts'
import type { CodeSelectionController } from '../code/selection/code-selection.ts'
import styles from './thread/thread.module.css'
import type { ReviewCommentController } from './use-review-comment-controller.tsx'

interface CodeContextMenuProps {
  review: Pick<ReviewCommentController, 'commentOnSelection' | 'whyNoComment'>
  selection: CodeSelectionController
  /** Letters are typed into the code there, so that a comment needs more keys. */
  isEditable: boolean
  children: ReactNode
}

/** Opens over code with a secondary click. Fields, and files that are being edited, keep the window's own menu. */
export function CodeContextMenu({ review, selection, isEditable, children }: CodeContextMenuProps) {
  const [whyNot, setWhyNot] = useState<WhyNoComment>()
  /** Answers whether the place has no menu of its own. */
  function prepare(event: SyntheticEvent): boolean {
    // The composed path also holds the elements inside open shadow roots, which `event.target`
    // would hide behind their host.
    const path = event.nativeEvent.composedPath()
    const isField = path.some((target) => target instanceof HTMLElement && target.isContentEditable)
    const reason = review.whyNoComment()
    // Without a home the comment item is left out, and without selected text so is the copy item:
    // the menu would open with nothing in it.
    const isEmpty = reason === 'no-home' && !hasText(selection)
    setWhyNot(reason)
    return isField || isEmpty || !isInCodeText(path)
  }
  return (
    <ContextMenu>
      <ContextMenuTrigger className={styles.menuArea} disabled={prepare}>
        {children}
      </ContextMenuTrigger>
      <ContextMenuContent>
        <CodeMenuItems review={review} selection={selection} isEditable={isEditable} whyNot={whyNot} />
      </ContextMenuContent>
    </ContextMenu>
  )
}

/**
 * A bare caret is a selection too, with both ends at one position. Comparing for inequality
 * accepts text selected backwards as well.
 */
function hasText(selection: CodeSelectionController): boolean {
  const selected = selection.current()
  return selected !== undefined && comparePositions(selected.anchor, selected.active) !== 0
}

type WhyNoComment = ReturnType<ReviewCommentController['whyNoComment']>

interface CodeMenuItemsProps extends Omit<CodeContextMenuProps, 'children'> {
  whyNot: WhyNoComment
}

/**
 * With `whyNot` undefined the comment item works. 'no-home' removes it, 'unselected' disables it,
 * and 'unsaved' marks it only as `aria-disabled`, so that it can still be pointed at and its
 * tooltip can tell the reason.
 */
function CodeMenuItems({ review, selection, isEditable, whyNot }: CodeMenuItemsProps) {
  const t = useTranslation()
  return (
    <>
      {hasText(selection) && <ContextMenuItem onSelect={selection.copy}>{t('contextMenu.copy')}</ContextMenuItem>}
      {whyNot !== 'no-home' && (
        <Tooltip>
          <TooltipTrigger asChild>
            <ContextMenuItem
              handsOffFocus
              disabled={whyNot === 'unselected'}
              aria-disabled={whyNot !== undefined}
              {...(isEditable ? { shortcut: 'changes-comment' } : { 'aria-keyshortcuts': 'C' })}
              onSelect={(event) => {
                // An item that is merely `aria-disabled` still gets its select event, so the
                // comment has to be held back here.
                if (whyNot) event.preventDefault()
                else review.commentOnSelection()
              }}
            >
              {t('changesOverlay.commentOnSelection')}
              {!isEditable && (
                <span aria-hidden className={styles.key}>
                  <Keycaps parts={[{ symbol: 'C', label: 'C' }]} size="xs" />
                </span>
              )}
            </ContextMenuItem>
          </TooltipTrigger>
          {whyNot === 'unsaved' && (
            <TooltipContent side="left">{t('changesOverlay.commentEditUnsaved')}</TooltipContent>
          )}
        </Tooltip>
      )}
    </>
  )
}
