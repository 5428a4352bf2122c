/*
 * Renders the segments of a path as buttons, with the outer ones of a long path folded into a
 * menu. Picking a segment in either place only reports its folder to the parent, which holds the
 * choice and passes it back as `folder`. The segments stay those of the file, so the inner folders
 * can still be picked after an outer one.
 */
import { Ellipsis } from 'lucide-react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { BreadcrumbSegment } from './breadcrumb.ts'
import styles from './overlay.module.css'

interface FolderPathProps {
  segments: readonly BreadcrumbSegment[]
  /** The folder whose entries are listed. */
  folder: string
  /**
   * Gets the folder's full path, not its label.
   */
  onPick: (folder: string) => void
}

const shownFolders = 2

/** The way to a file. The outer folders of a long one stand in a menu. */
export function FolderPath({ segments, folder, onPick }: FolderPathProps) {
  const t = useTranslation()
  // Five segments fold the first three and leave two as buttons. With two or fewer the slice is
  // empty, and the menu is left out.
  const folded = segments.slice(0, -shownFolders)
  return (
    <nav aria-label={t('fileOverlay.folders')} className={styles.folders}>
      {folded.length > 0 && (
        <DropdownMenu modal>
          <DropdownMenuTrigger asChild>
            <IconButton size="xs" label={t('fileOverlay.moreFolders')}>
              <Ellipsis aria-hidden />
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start" className={styles.moreFolders}>
            {folded.map((segment) => (
              <DropdownMenuItem key={segment.folder} onSelect={() => onPick(segment.folder)}>
                {segment.label}
              </DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {segments.slice(-shownFolders).map((segment) => (
        <Button
          key={segment.folder}
          variant="ghost"
          size="xs"
          aria-current={segment.folder === folder ? 'location' : undefined}
          className={styles.folder}
          onClick={() => onPick(segment.folder)}
        >
          {segment.label}
        </Button>
      ))}
    </nav>
  )
}
