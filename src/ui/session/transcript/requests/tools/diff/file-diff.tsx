import { memo, useState } from 'react'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { PathLabel } from '#ui/components/primitives/text/path-label.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { HighlightedLine } from '#ui/components/code-blocks/highlighted-code.tsx'
import { useHighlightedCode } from '#ui/components/code-blocks/use-highlighted-code.ts'
import type { CodeLine } from '#ui/components/code-blocks/highlight-code.ts'
import { useHiddenTarget } from '#ui/session/transcript/rows/section-open-state.tsx'
import type { DiffHunk, DiffLine, FileChange } from './file-change.ts'
import styles from './file-diff.module.css'
import { markTokens } from './mark-tokens.ts'

/** How many lines of a change are shown before it is unfolded. */
const firstLines = 160

interface FileDiffProps {
  change: FileChange
  /** The path to show; missing where the file is named elsewhere. */
  path?: string | undefined
  /** The file's line, from 1, at which the text begins; without it, lines have no numbers. */
  startLine?: number | undefined
  /** The caller draws a frame around the diff. */
  framed?: boolean
  /** The id of the section around the diff. A match of the search in there unfolds the diff. */
  sectionId?: string
}

/** Shows the changes of one file line by line, with the differing words marked. */
export function FileDiff({ change, path, startLine, framed = false, sectionId = '' }: FileDiffProps) {
  const t = useTranslation()
  const { overwrites } = change
  const [isWhole, setWhole] = useState(false)
  const language = languageOf(change.path)
  const oldLines = useHighlightedCode(change.oldText, language)
  const newLines = useHighlightedCode(change.newText, language)
  const { shown, hidden } = isWhole ? { shown: change.hunks, hidden: 0 } : cutHunks(change.hunks, firstLines)
  const isLookedFor = useHiddenTarget(sectionId, () => linesBehindCut(change.hunks, firstLines))
  if (hidden > 0 && isLookedFor) setWhole(true)

  return (
    <figure data-slot="file-diff" className={mergeClassNames(styles.diff, framed && styles.framed)}>
      {path && (
        <figcaption className={styles.head}>
          <PathLabel path={path} emphasizeBasename className={styles.path} />
          {overwrites === 'nothing' && (
            <Badge data-chat-search-skip size="compact">
              {t('chat.diff.newFile')}
            </Badge>
          )}
          {(overwrites === 'shown' || overwrites === 'unread') && (
            <Badge data-chat-search-skip size="compact" variant="warning">
              {t('chat.diff.overwrites')}
            </Badge>
          )}
          <DiffStats {...change} />
        </figcaption>
      )}
      <pre className={styles.code}>
        {overwrites === 'unread' && <p className={styles.gap}>{t('chat.diff.unreadFile')}</p>}
        {overwrites === 'committed' && <p className={styles.gap}>{t('chat.diff.sinceCommit')}</p>}
        {change.hunks.length === 0 && <p className={styles.gap}>{t('chat.diff.noChange')}</p>}
        {shown.map(({ skipped, lines }, index) => (
          <code key={index}>
            {skipped > 0 && <UnchangedLines count={skipped} />}
            {lines.map((line, place) => (
              <Line
                key={place}
                line={line}
                number={startLine === undefined ? undefined : startLine + line.index}
                code={(line.kind === 'removed' ? oldLines : newLines)[line.index]}
              />
            ))}
          </code>
        ))}
      </pre>
      {hidden > 0 && (
        <Button variant="ghost" size="sm" aria-expanded={false} className={styles.more} onClick={() => setWhole(true)}>
          {t('chat.diff.moreLines', { count: hidden, countText: hidden.toLocaleString(t.locale) })}
        </Button>
      )}
    </figure>
  )
}

/** Shows the numbers of changed lines, such as "+12 −3". */
export function DiffStats({ added, removed }: Pick<FileChange, 'added' | 'removed'>) {
  return (
    <span data-chat-search-skip className={styles.stats}>
      {added > 0 && <span className={styles.plus}>+{added}</span>}
      {removed > 0 && <span className={styles.minus}>−{removed}</span>}
    </span>
  )
}

function UnchangedLines({ count }: { count: number }) {
  const t = useTranslation()
  return (
    <span data-chat-search-skip className={styles.gap}>
      {t('chat.diff.unchangedLines', { count, countText: count.toLocaleString(t.locale) })}
    </span>
  )
}

const elements = { same: 'span', added: 'ins', removed: 'del' } as const

const Line = memo(function Line({
  line: { kind, text, changed },
  number,
  code = [{ text, slot: 'foreground' }],
}: {
  line: DiffLine
  number: number | undefined
  code: CodeLine | undefined
}) {
  const Element = elements[kind]
  return (
    <Element data-number={number} className={mergeClassNames(styles.line, styles[kind])}>
      {markTokens(code, changed).map(({ isMarked, tokens }, index) =>
        isMarked ? (
          <mark key={index}>
            <HighlightedLine line={tokens} />
          </mark>
        ) : (
          <HighlightedLine key={index} line={tokens} />
        ),
      )}
      {'\n'}
    </Element>
  )
})

/**
 * The name by which the highlighter finds a file's language: its extension, or the whole name of files such as
 * `Dockerfile`.
 */
const languageOf = (path: string) => /[^./\\]+$/.exec(path)?.[0]

const linesBehindCut = (hunks: readonly DiffHunk[], limit: number) =>
  hunks
    .flatMap(({ lines }) => lines)
    .slice(limit)
    .map(({ text }) => text)
    .join('\n')

function cutHunks(hunks: readonly DiffHunk[], limit: number): { shown: readonly DiffHunk[]; hidden: number } {
  const total = hunks.reduce((sum, { lines }) => sum + lines.length, 0)
  // A button for a handful of lines takes as much room as they do.
  if (total <= limit * 1.1) return { shown: hunks, hidden: 0 }
  const shown: DiffHunk[] = []
  let left = limit
  for (const hunk of hunks) {
    if (left <= 0) break
    shown.push({ ...hunk, lines: hunk.lines.slice(0, left) })
    left -= hunk.lines.length
  }
  return { shown, hidden: total - limit }
}
