/*
 * Finds files and folders by path, or lists the changed files of the scoped task while nothing is
 * typed. The scope gives the sources, a warmup reads them, and the search runs over them with the
 * text and the state of that reading. What comes back is drawn per place, with loading, failure
 * and cut results told by a spinner or a note. Choosing a row closes the palette and opens the
 * file preview.
 */
import { Folder } from 'lucide-react'
import { openFilePreview } from '#ui/work/files/file-preview.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { CommandItem } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { FileGlyph } from '#ui/shell/marks/file-icons/file-glyph.tsx'
import { useFileSearch, useFileSearchSources, useFileSearchWarmup } from '../files/file-search.ts'
import { useWorktreeStatusFiles } from '../files/worktree-status-files.ts'
import { scopeTaskId } from '../palette-view.ts'
import { highlightPathSegments } from '../ranking/highlight.ts'
import { usePaletteQuery, useResultsKey, type PaletteFrame } from './frame.ts'
import styles from './palette.module.css'
import { PathRowMenu } from './row-menu.tsx'
import { PaletteGroup, rowId } from './row.tsx'

export function FileRows({ frame }: { frame: PaletteFrame }) {
  const { view, hasQuery, close } = frame
  const query = usePaletteQuery()
  const t = useTranslation()
  const { sources, openId, pending, failed } = useFileSearchSources(scopeTaskId(view))
  const { truncated, isReading } = useFileSearchWarmup(openId, sources, true)
  const search = useFileSearch(openId, sources, query, { enabled: true, isReading })
  const { groups, stale } = search
  // Of all tasks there may be thousands, and git would have to look at each.
  const changed = useWorktreeStatusFiles(sources, !hasQuery && scopeTaskId(view) !== null)
  // Within one text the key turns from `false` to `true` when the first matches arrive, which
  // alters the palette's `resetKey`. Further groups leave it at `true`, so they don't reset the
  // list. The call must stay above the early returns, as hooks have to run on each render.
  useResultsKey(frame, stale ? 'stale' : String(groups.length > 0))

  // The order of these checks matters: an empty list means something only after loading and
  // failure are ruled out.
  if (pending || search.pending) return <LoadingStatus label={t('common.loading')} />
  if (failed || search.failed) return <p className={styles.note}>{t('goToFile.failed')}</p>
  if (sources.length === 0) return <p className={styles.note}>{t('goToFile.noPlaces')}</p>
  // Without a text there is nothing to rank, so the rows are the files reported as changed, with
  // no characters marked.
  if (!hasQuery) {
    if (changed.pending) return <LoadingStatus label={t('common.loading')} />
    if (changed.files.length === 0) return <p className={styles.note}>{t('goToFile.typeToSearch')}</p>
    return (
      <PaletteGroup heading={t('goToFile.group.changed')}>
        {changed.files.map(({ absPath, relPath }) => (
          <FileRow
            key={absPath}
            id={rowId(`changed:${absPath}`)}
            path={absPath}
            relPath={relPath}
            indices={[]}
            isFolder={false}
            onClose={close}
          />
        ))}
      </PaletteGroup>
    )
  }
  // Either the reading of the files or the list of matches may have been cut. In both cases
  // finding nothing means only nothing so far, hence the other wording.
  const isCut = truncated || search.truncated
  if (groups.length === 0) return <p className={styles.note}>{t(isCut ? 'goToFile.emptySoFar' : 'goToFile.empty')}</p>
  // The row id includes the id of the place, so the same path under two places would still give
  // two elements with different ids. The React key needs to be unique only within its group. The
  // note on cut results waits until the reading is over.
  return (
    <>
      {groups.map(({ place: { id, title, branch }, matches }) => (
        <PaletteGroup key={id} heading={title} note={branch}>
          {matches.map(({ absPath, relPath, indices, kind }) => (
            <FileRow
              key={absPath}
              id={rowId(`${id}:${absPath}`)}
              path={absPath}
              relPath={relPath}
              indices={indices}
              isFolder={kind === 'folder'}
              onClose={close}
            />
          ))}
        </PaletteGroup>
      ))}
      {isReading ? (
        <LoadingStatus label={t('common.loading')} />
      ) : (
        isCut && <p className={styles.note}>{t('goToFile.truncated')}</p>
      )}
    </>
  )
}

interface FileRowProps {
  id: string
  path: string
  /** Within its place. */
  relPath: string
  /**
   * Positions in `relPath` that the text has matched; empty for changed files.
   */
  indices: readonly number[]
  isFolder: boolean
  onClose: () => void
}

/**
 * Unlike the rows built on `PaletteRow`, this one uses `CommandItem` directly, so callers must
 * pass an id that has been through `rowId`. The `|| undefined` on the data attributes matters:
 * React would write `false` out as text, and a selector for the bare attribute would then match
 * each segment.
 */
const FileRow = ({ id, path, relPath, indices, isFolder, onClose }: FileRowProps) => (
  <CommandItem
    id={id}
    className={styles.row!}
    controls={<PathRowMenu rowId={id} path={path} kind={isFolder ? 'folder' : 'file'} />}
    onSelect={() => {
      onClose()
      openFilePreview({ path })
    }}
  >
    {isFolder ? <Folder aria-hidden className={iconClass()} /> : <FileGlyph path={path} />}
    <span className={styles.path}>
      {highlightPathSegments(relPath, indices).map(({ text, matched, inName }, index) => (
        <span key={index} data-name={inName || undefined} data-matched={matched || undefined}>
          {text}
        </span>
      ))}
    </span>
  </CommandItem>
)
