/*
 * Lists the places a terminal can open in and reports the chosen one by worktree and repository.
 * In the compact layout the list is a sheet; otherwise it is a dropdown hung below the pressed
 * element. Both are rendered open for as long as the component is mounted, so the owner closes
 * them by unmounting it in onClose.
 */
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isWritingOn } from '#ui/session/composer/early-words.ts'
import { NewTerminalMenu } from '#ui/session/workspace/terminals/new-terminal-menu.tsx'
import type { NewTerminalTarget } from '#ui/session/workspace/terminals/task-terminals.ts'
import { PhoneSheet, TerminalTargetRow } from '#ui/components/sheet/phone-sheet.tsx'

interface TerminalPlaceMenuProps {
  /** What the person has pressed. */
  anchor: DOMRect
  targets: readonly NewTerminalTarget[]
  /**
   * Marks the row of the place in use; undefined marks none.
   */
  activeWorktreeId: string | undefined
  onSelect: (worktreeId: string, repoId: string) => void
  onClose: () => void
}

/** Asks where a new terminal is to open. */
export function TerminalPlaceMenu({ anchor, targets, activeWorktreeId, onSelect, onClose }: TerminalPlaceMenuProps) {
  const t = useTranslation()
  const isCompact = useCompactLayout()
  const closeWith = (isOpen: boolean) => !isOpen && onClose()
  if (isCompact) {
    // Repository names matter once there is a choice: repoIds r1, r1, r2 make a set of 2, so rows
    // show them, while r1, r1 do not. Folders never do.
    const hasSeveral = new Set(targets.map(({ repoId }) => repoId)).size > 1
    return (
      <PhoneSheet open onOpenChange={closeWith} title={t('terminal.newTerminalIn')}>
        {targets.map((target) => (
          <TerminalTargetRow
            key={target.worktreeId}
            target={target}
            showsRepository={hasSeveral && !target.isFolder}
            isCurrent={target.worktreeId === activeWorktreeId}
            onPick={() => {
              onClose()
              onSelect(target.worktreeId, target.repoId)
            }}
          />
        ))}
      </PhoneSheet>
    )
  }
  // The rect is relative to the viewport, so an invisible fixed strip can stand in as trigger: for
  // an element at top 100 with height 30, it lies at 130, as wide as the element.
  const { left, bottom: top, width } = anchor
  return (
    <DropdownMenu open onOpenChange={closeWith}>
      <DropdownMenuTrigger asChild>
        <span aria-hidden style={{ position: 'fixed', left, top, width, height: 0 }} />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="start"
        // The terminal takes the focus when it comes.
        onCloseAutoFocus={(event) => isWritingOn() && event.preventDefault()}
      >
        <NewTerminalMenu targets={targets} activeWorktreeId={activeWorktreeId} onSelect={onSelect} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
