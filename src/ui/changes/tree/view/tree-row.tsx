/*
 * Draws one absolutely placed row of a changed-files list, as a tree item or a flat option, from
 * props worked out by its host. The memo wrapper decides whether a row is drawn again, and the
 * host's `renderKey` has to stand in for the props it leaves out. A drawn row is either a notice
 * about a folder's contents or a file or folder with host-supplied cells around its name. The
 * spoken label is built apart from the visible parts, so a change to what a row shows usually
 * needs a matching change in `labelOf`.
 */
import { ChevronRight, Folder, MessageSquare } from 'lucide-react'
import { memo, useState, type CSSProperties, type MouseEvent, type ReactNode } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LineDelta, lineDeltaText } from '#ui/components/primitives/text/line-delta.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { FileGlyph } from '#ui/shell/marks/file-icons/file-glyph.tsx'
import type { UntrackedFolderRecord, VisibleRow } from '../model/build-tree.ts'
import type { FolderSummary } from '../model/folder-summaries.ts'
import { nameOfPath } from '../model/path-order.ts'
import { StatusGlyph, statusTextKeys } from './status-glyph.tsx'
import styles from './tree.module.css'
import type { CommentCount, RowParts, RowTarget, TreeFile } from './tree-file.ts'

export interface TreeRowProps {
  row: VisibleRow
  /**
   * Undefined leaves the row without label, item attributes, tooltip or host cells.
   */
  target: RowTarget | undefined
  parts: RowParts
  /**
   * Has to change whenever anything read from `row`, `target` or `parts` would look different,
   * comment counts included, because those props are not compared.
   */
  renderKey: string
  layout: 'flat' | 'tree'
  index: number
  /**
   * Offset in pixels from the top of the positioned container, applied as a vertical translation.
   */
  start: number
  height: number
  isSelected: boolean
  isTabStop: boolean
  summary: FolderSummary | undefined
  /** The level of folders whose line is always drawn. */
  litLevel: number | undefined
  /**
   * Gets the `path` of an untracked folder's record, or the node's `id` for a folder whose loading
   * failed.
   */
  onShowFolder: (path: string) => void
}

/** Drawn anew only when it would look different. */
export const TreeRow = memo(DrawnRow, (one, other) =>
  (Object.keys(other) as (keyof TreeRowProps)[]).every((name) => {
    // These four may be new objects on each render of the host, so comparing them would redraw
    // every row. A row that is skipped keeps the older `onShowFolder` and `parts`, so those must
    // still work when called later. Any prop not named here is compared by identity, including
    // ones added later.
    if (name === 'parts' || name === 'target' || name === 'row' || name === 'onShowFolder') return true
    return one[name] === other[name]
  }),
)

/**
 * Returns early for outcome rows, then builds the shared row markup and wraps it in a tooltip for
 * files alone.
 */
function DrawnRow(props: TreeRowProps) {
  const { row, target, parts, layout, index, start, height, isSelected, isTabStop, litLevel } = props
  const t = useTranslation()
  // True while the pointer is over the action cell. It forces the file's tooltip shut so that it
  // does not compete with the buttons there.
  const [isTipBarred, setTipBarred] = useState(false)
  const { node, depth, posInSet, setSize, expanded } = row
  const isTree = layout === 'tree'
  // Spread onto both kinds of row, so keyboard and lookup code finds the same attributes on each.
  // `aria-level` counts from 1 while `depth` counts from 0, so a top-level row has level 1; a flat
  // list has no levels.
  const place = {
    'data-row-index': index,
    'data-item-path': target?.path,
    'data-item-type': target?.kind,
    'aria-posinset': posInSet,
    'aria-setsize': setSize,
    ...(isTree && { 'aria-level': depth + 1 }),
    style: { transform: `translateY(${start}px)`, height } satisfies CSSProperties,
  }
  // An option belongs in a listbox and a treeitem in a tree, so the container's role has to follow
  // the same `layout`.
  const role = isTree ? 'treeitem' : 'option'
  // An outcome row stands for no file or folder: it tells that a folder is empty or that some
  // entries were cut off. It can take focus but is not marked as selected. Folder paths end in a
  // slash, which `slice(0, -1)` takes off the name.
  if (node.kind === 'outcome') {
    return (
      <div
        {...place}
        role={role}
        tabIndex={isTabStop ? 0 : -1}
        aria-selected={false}
        className={mergeClassNames(styles.row, styles.outcome)}
      >
        <IndentGuides depth={depth} litLevel={litLevel} />
        {node.outcome === 'empty'
          ? t('changesOverlay.folderLevel.empty')
          : t('changesOverlay.folderLevel.cutOffUncounted', {
              shownText: String(node.cutOffCount ?? 0),
              name: nameOfPath(node.folderPath).slice(0, -1),
            })}
      </div>
    )
  }
  // Stays undefined for folders and for rows without a target, hence the optional reads below.
  const file = target?.kind === 'file' ? target.file : undefined
  // A file's tone comes from its target, a folder's from its node.
  const isMuted = file?.tone === 'muted' || (node.kind === 'directory' && node.tone === 'muted')
  // Events in the leading cell are stopped so that using a control there does not also act on the
  // row. A flat list shows a folder's whole `id`, and puts a file's folder after its name, since
  // no indentation tells where either belongs.
  const content = (
    <div
      {...place}
      role={role}
      tabIndex={isTabStop ? 0 : -1}
      aria-selected={isSelected}
      aria-expanded={expanded}
      aria-label={target && labelOf(target, t, { isTree, comments: parts.comments?.(target.path) })}
      data-action-row=""
      className={mergeClassNames(styles.row, isSelected && styles.selected, isMuted && styles.muted)}
      onPointerEnter={() => setTipBarred(false)}
    >
      <IndentGuides depth={depth} litLevel={litLevel} />
      {parts.leading && (
        <span
          data-row-leading=""
          data-touch-cell=""
          className={styles.leading}
          onClick={stopPropagation}
          onPointerDown={stopPropagation}
          onKeyDown={stopPropagation}
        >
          {target && parts.leading(target)}
        </span>
      )}
      {node.kind === 'directory' ? (
        <>
          {isTree && (
            <ChevronRight
              aria-hidden
              className={iconClass('sm', mergeClassNames(styles.chevron, expanded && styles.open))}
            />
          )}
          <Folder aria-hidden className={iconClass('md', styles.folderIcon)} />
        </>
      ) : (
        <FileGlyph path={node.id} className={mergeClassNames(styles.glyph, isMuted && styles.mutedGlyph)} />
      )}
      <span className={styles.name}>
        <bdi className={mergeClassNames(file?.status === 'deleted' && styles.deleted)}>
          {node.kind === 'directory' && !isTree ? node.id : node.name}
        </bdi>
        {!isTree && node.kind === 'file' && node.id.includes('/') && (
          <>
            {' '}
            <bdi className={styles.folder}>{folderOf(node.id)}</bdi>
          </>
        )}
      </span>
      {parts.actions && target && (
        <span
          className={styles.actions}
          onClick={stopPropagation}
          onPointerEnter={() => setTipBarred(true)}
          onPointerMove={(event) => event.preventDefault()}
          onPointerLeave={() => setTipBarred(false)}
        >
          {parts.actions(target, isTabStop)}
        </span>
      )}
      <RowEnd {...props} />
    </div>
  )
  // `open` is passed only while barred; a constant value would take control of the tooltip and
  // keep it from opening by itself. `willOpen` also refuses when the event comes from the action
  // or leading cell. Its selector is built from CSS module names, so each of those classes must
  // resolve to a single class name.
  if (target?.kind !== 'file') return content
  return (
    <Tooltip {...(isTipBarred && { open: false })}>
      <TooltipTrigger
        asChild
        willOpen={({ target: over }) =>
          !(over instanceof Element && over.closest(`.${styles.actions}, .${styles.leading}`))
        }
      >
        {content}
      </TooltipTrigger>
      <TooltipContent side="right" className={styles.tip}>
        {[target.path, ...describeFile(target.file, t), ...(parts.notes?.(target.path) ?? [])].map((part) => (
          <span key={part}>{part}</span>
        ))}
      </TooltipContent>
    </Tooltip>
  )
}

/**
 * Shared by the cells and buttons inside a row to keep their events from reaching the row's
 * ancestors and the row itself.
 */
const stopPropagation = (event: { stopPropagation: () => void }) => event.stopPropagation()

/** What stands at the end of a row while no action is near. */
function RowEnd({ target, parts, summary, row: { node, expanded }, onShowFolder }: TreeRowProps): ReactNode {
  // Files show comments, line counts and a status; folders show a summary or a loading action.
  // Each branch reads the same `parts` and `summary` that the row was drawn with.
  const t = useTranslation()
  if (target?.kind === 'file') {
    // Missing counts become 0. A conflict mark takes the place of the status letter, so a
    // conflicted modified file shows "!" and no "M".
    const { status, additions = 0, deletions = 0, isConflicted } = target.file
    const comments = parts.comments?.(target.path)
    return (
      <span className={styles.end}>
        {comments && comments.count > 0 && <CommentBadge {...comments} />}
        <LineDelta additions={additions} deletions={deletions} />
        {isConflicted ? (
          <span className={styles.conflict}>
            <span aria-hidden>!</span>
            <VisuallyHidden>{t('changesOverlay.rowConflicted')}</VisuallyHidden>
          </span>
        ) : (
          status && <StatusGlyph status={status} />
        )}
      </span>
    )
  }
  // Outcome rows have returned before this point, so this catches a file node that has no target.
  if (node.kind !== 'directory') return null
  // An untracked record wins over a failed on-demand load, so a folder never shows both sets of
  // controls.
  const { untracked, onDemand } = node
  // The summary is for collapsed folders, as open ones show their children's own numbers. The dot
  // appears only when a change is known but line counts are not.
  const counts = summary?.lineCounts
  return (
    <span className={styles.end}>
      {counts && !expanded && <LineDelta {...counts} />}
      {!expanded && !counts && summary?.containsChange && <span aria-hidden className={styles.changeDot} />}
      {untracked && (
        <UntrackedFolderEnd folder={untracked} name={node.name} onShow={() => onShowFolder(untracked.path)} />
      )}
      {!untracked && onDemand?.state === 'failed' && (
        <>
          <span className={styles.count}>{t('changesOverlay.folderLevel.failed')}</span>
          <FolderButton
            label={t('changesOverlay.folderLevel.retryLabel', { name: node.name })}
            onClick={() => onShowFolder(node.id)}
          >
            {t('changesOverlay.untrackedFolder.retryAction')}
          </FolderButton>
        </>
      )}
    </span>
  )
}

/**
 * Shows the count and at most one button: show before the folder is shown, then a loading or retry
 * button according to `state`. Once shown and in neither state, only the count is left.
 */
function UntrackedFolderEnd({
  folder,
  name,
  onShow,
}: {
  folder: UntrackedFolderRecord
  name: string
  onShow: () => void
}) {
  const t = useTranslation()
  // `fileCount` is null when nobody counted, which differs from 0: null picks the "not counted"
  // texts, 0 goes through the counted ones.
  const { fileCount, state, isShown } = folder
  // Grouped for the locale, so 1234 reads "1,234" in English. The raw number goes along as
  // `count`, apart from this display text.
  const countText = fileCount === null ? '' : fileCount.toLocaleString(t.locale)
  return (
    <>
      <span className={styles.count}>
        {isShown && folder.outcome === 'empty'
          ? t('changesOverlay.untrackedFolder.empty')
          : fileCount === null
            ? t('changesOverlay.untrackedFolder.notCounted')
            : t('changesOverlay.untrackedFolder.count', { count: fileCount, countText })}
      </span>
      {isShown && state === 'loading' && (
        <FolderButton onClick={onShow}>{t('changesOverlay.untrackedFolder.loadingAction')}</FolderButton>
      )}
      {isShown && state === 'failed' && (
        <FolderButton label={t('changesOverlay.untrackedFolder.retryLabel', { name })} onClick={onShow}>
          {t('changesOverlay.untrackedFolder.retryAction')}
        </FolderButton>
      )}
      {!isShown && (
        <FolderButton
          label={
            fileCount === null
              ? t('changesOverlay.untrackedFolder.showLabelNotCounted', { name })
              : t('changesOverlay.untrackedFolder.showLabel', { count: fileCount, countText, name })
          }
          onClick={onShow}
        >
          {t('changesOverlay.untrackedFolder.showAction')}
        </FolderButton>
      )}
    </>
  )
}

/** The row's keys do the same, so it is no tab stop. */
const FolderButton = ({ label, onClick, children }: { label?: string; onClick: () => void; children: string }) => (
  <Button
    data-untracked-action=""
    variant="ghost"
    size="xs"
    tabIndex={-1}
    aria-label={label}
    onPointerDown={stopPropagation}
    onClick={(event: MouseEvent) => {
      // Without this the click would also reach the row and act on it.
      event.stopPropagation()
      onClick()
    }}
  >
    {children}
  </Button>
)

/**
 * The number is in `data-count`, not in the text. With an empty label the badge is hidden from
 * assistive technology rather than announced as a nameless image.
 */
const CommentBadge = ({ count, label }: CommentCount) => (
  <OptionalTooltip content={label}>
    <span
      data-comment-badge=""
      data-count={count}
      className={styles.comments}
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
    >
      <MessageSquare className={iconClass('sm')} />
    </span>
  </OptionalTooltip>
)

/**
 * At depth 2 the indent is 2 × 18 − 4 = 32 px wide, with guides at 12 and 30 px. Changing the step
 * moves both the rows' content and the lines.
 */
const indentPx = 18
const indentOffsetPx = 4
const guideOffsetPx = 12

/**
 * Depth 0 returns early, since the width would come out as −4. `|| undefined` drops the attribute
 * from unlit guides, where `false` would be written out as "false".
 */
function IndentGuides({ depth, litLevel }: { depth: number; litLevel: number | undefined }) {
  if (depth === 0) return null
  return (
    <span aria-hidden className={styles.indent} style={{ width: depth * indentPx - indentOffsetPx }}>
      {Array.from({ length: depth }, (_, level) => (
        <span
          key={level}
          data-indent-guide=""
          data-guide-active={level === litLevel || undefined}
          style={{ left: level * indentPx + guideOffsetPx }}
        />
      ))}
    </span>
  )
}

/**
 * "src/ui/a.ts" gives "src/ui". For "a.ts" `lastIndexOf` is −1, and `Math.max` turns it into 0 for
 * an empty result; a bare −1 would give "a.t".
 */
const folderOf = (path: string) => path.slice(0, Math.max(path.lastIndexOf('/'), 0))

/**
 * Shared by the tooltip and the spoken label, so both use the same words in the same order. As on
 * the row, a conflict replaces the status.
 */
const describeFile = ({ status, oldPath, isConflicted, isSymlink, tone }: TreeFile, t: Translator) => [
  ...(isConflicted ? [t('changesOverlay.rowConflicted')] : status ? [t(statusTextKeys[status])] : []),
  ...(oldPath === undefined ? [] : [t('changedFiles.movedFrom', { path: oldPath })]),
  ...(isSymlink ? [t('changesOverlay.symlinkStatus')] : []),
  ...(tone === 'muted' ? [t('changesOverlay.ignoredStatus')] : []),
]

/** Begins with what is read on the row, in the same order. */
function labelOf(
  target: RowTarget,
  t: Translator,
  { isTree, comments }: { isTree: boolean; comments: CommentCount | undefined },
): string {
  // Ignored files get a short label of their own, without folder, line counts or comments.
  if (target.kind === 'file' && target.file.tone === 'muted') {
    return t('changesOverlay.ignoredFileLabel', { name: nameOfPath(target.path) })
  }
  if (target.kind === 'file') {
    // In a tree the folder is left out, as the level already places the row. Empty and undefined
    // parts are filtered away so that no stray commas are read: a flat "src/a.ts" starts "a.ts,
    // src", a top-level "a.ts" just "a.ts".
    const { additions = 0, deletions = 0 } = target.file
    const folder = isTree ? '' : folderOf(target.path)
    const lines = lineDeltaText(additions, deletions)
    return [nameOfPath(target.path), folder, lines, ...describeFile(target.file, t), comments?.label]
      .filter(Boolean)
      .join(', ')
  }
  // From here the target is a folder. For one without an untracked record, loading and failure
  // come before the muted tone, so an ignored folder that is loading is announced as loading.
  const { name, untracked, onDemand, tone } = target.node
  if (!untracked) {
    if (onDemand?.state === 'loading') return t('changesOverlay.folderLevel.loadingLabel', { name })
    if (onDemand?.state === 'failed') return t('changesOverlay.folderLevel.loadFailed', { name })
    return tone === 'muted' ? t('changesOverlay.ignoredFolderLabel', { name }) : name
  }
  // The order of the checks matters: failure, loading and emptiness each hide a known count. A
  // shown folder with 12 files whose load failed is read as failed, without the 12. None of the
  // three applies before the folder is shown.
  const { fileCount, isShown, state, outcome } = untracked
  const countText = fileCount?.toLocaleString(t.locale) ?? ''
  if (isShown && state === 'failed') return t('changesOverlay.untrackedFolder.rowLabelFailed', { name })
  if (isShown && state === 'loading') return t('changesOverlay.untrackedFolder.loadingLabel', { name })
  if (isShown && outcome === 'empty') return t('changesOverlay.untrackedFolder.rowLabelShownEmpty', { name })
  // Returning here also narrows `fileCount` to a number for the counted labels below.
  if (fileCount === null) {
    return t(
      isShown
        ? 'changesOverlay.untrackedFolder.rowLabelShownNotCounted'
        : 'changesOverlay.untrackedFolder.rowLabelNotCounted',
      { name },
    )
  }
  return t(isShown ? 'changesOverlay.untrackedFolder.rowLabelShown' : 'changesOverlay.untrackedFolder.rowLabel', {
    name,
    count: fileCount,
    countText,
  })
}
