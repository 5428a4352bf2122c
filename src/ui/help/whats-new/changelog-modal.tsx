/*
 * Shows one release note at a time in a dialog, with jumps to its themes and buttons that step
 * between versions. The chosen version selects the note, a query loads it, and the parser splits
 * it into highlights, themes and the remaining body. Jump buttons and highlights carry ids from
 * the parser, and the h3 renderer puts the same ids on the headings. A jump looks its target up
 * inside the scrolling body, so both sides have to use the same parse result.
 */
import { useQuery } from '@tanstack/react-query'
import { ArrowDown, ChevronLeft, ChevronRight } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type ComponentProps } from 'react'
import { Markdown, type MarkdownComponents } from '#ui/components/markdown/markdown.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { compareVersions } from '#common/text/version-order.ts'
import { loadNote, notedVersions } from './notes.ts'
import { parseChangelogPillars, readNoteHead, type ChangelogPillar } from './parse-changelog.ts'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { MascotSpeechBubble } from '#ui/components/mascot/speech-bubble.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import type { MascotMood } from '#ui/components/mascot/moods.ts'
import { useFoundOnce } from '#ui/shell/hooks/use-found-once.ts'
import styles from './whats-new.module.css'

interface ChangelogModalProps {
  open: boolean
  onClose: () => void
  /** The version of the running application. */
  currentVersion: string
  /**
   * Only the starting point: it is read on the first render, and after that the buttons for older
   * and newer decide.
   */
  initialVersion?: string | undefined
  /** The one that the person used before: all later ones are new. */
  sinceVersion?: string | undefined
}

/** What a version has added, improved and fixed. */
export function ChangelogModal({ open, onClose, currentVersion, initialVersion, sinceVersion }: ChangelogModalProps) {
  const t = useTranslation()
  // Holds what was asked for, which need not be a version with a note. The next line settles what
  // is really shown.
  const [chosen, choose] = useState(initialVersion)
  // A version without a note falls back to the newest note: with notes for 0.2.0 and 0.1.0, asking
  // for 0.1.5 shows 0.2.0. If there are no notes at all, this is undefined and the header names
  // the running version instead.
  const version = notedVersions.find((each) => each === chosen) ?? notedVersions[0]
  const index = notedVersions.indexOf(version ?? '')
  const { data: note, isPending } = useQuery({
    queryKey: ['releaseNote', version],
    // A version without a note gives null and not undefined, which a query function must not
    // return. The version is part of the key, so each note has its own cache entry, and the
    // infinite stale time keeps a loaded one from being fetched again as outdated.
    queryFn: () => loadNote(version ?? ''),
    staleTime: Infinity,
  })
  const parsed = useMemo(() => (note ? parseChangelogPillars(note) : undefined), [note])
  // The map counts lines of parsed.body, so the Markdown below must be given that body and not the
  // raw note, or the ids would land on the wrong headings. The memo also keeps the renderer
  // functions the same between renders, as React takes a new function for a new component type.
  const components = useMemo(() => changelogHeadingRenderers(parsed?.pillarLineIds ?? new Map()), [parsed])
  const body = useRef<HTMLDivElement>(null)
  // Ids are made from heading text, so they are escaped before they go into a selector. If no
  // element has the id, nothing happens.
  const jump = (id: string) => body.current?.querySelector(`#${CSS.escape(id)}`)?.scrollIntoView({ block: 'start' })
  // The list runs from newest to oldest, so the older neighbour has the higher index. At either
  // end the lookup gives undefined, which disables the button: at index 0 the newer one would be
  // at -1.
  const [older, newer] = [notedVersions[index + 1], notedVersions[index - 1]]
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent
        aria-describedby={undefined}
        className={styles.dialog}
        onOpenAutoFocus={(event) => {
          event.preventDefault()
          // Keys scroll the note. The first button would lead away from it, to an older one.
          body.current?.focus()
        }}
      >
        <ChangelogHeader
          version={version ?? currentVersion}
          date={note ? readNoteHead(note)?.date : undefined}
          isCurrent={version === currentVersion}
          isNew={sinceVersion !== undefined && version !== undefined && compareVersions(version, sinceVersion) > 0}
        />
        <PillarJumpBar pillars={parsed?.pillars ?? []} loading={isPending} onJump={jump} />
        <div ref={body} tabIndex={-1} className={styles.body}>
          {parsed && parsed.highlights.length > 0 && (
            <ul className={styles.highlights}>
              {parsed.highlights.map(({ text, pillarId }) => (
                <li key={pillarId}>
                  <button type="button" onClick={() => jump(pillarId)}>
                    {text}
                    <ArrowDown aria-hidden />
                  </button>
                </li>
              ))}
            </ul>
          )}
          {parsed && <Markdown source={parsed.body} components={components} />}
        </div>
        {notedVersions.length > 1 && (
          <div className={styles.versions}>
            <IconButton label={t('changelog.older')} disabled={!older} onClick={() => choose(older)}>
              <ChevronLeft aria-hidden />
            </IconButton>
            <IconButton label={t('changelog.newer')} disabled={!newer} onClick={() => choose(newer)}>
              <ChevronRight aria-hidden />
            </IconButton>
          </div>
        )}
      </DialogContent>
    </Dialog>
  )
}

interface ChangelogHeaderProps {
  version: string
  date: string | undefined
  /**
   * Decides the badge's text when both flags are true: the running version is labelled as current,
   * even if it is also new.
   */
  isCurrent: boolean
  /**
   * True only if the version before is known and the one shown is later. It also lets the mascot
   * speak.
   */
  isNew: boolean
}

/**
 * Until the note's date is known, a no-break space stands in for the day, so that the paragraph is
 * not empty.
 */
function ChangelogHeader({ version, date, isCurrent, isNew }: ChangelogHeaderProps) {
  const t = useTranslation()
  // A day without a time: in any zone it is the day that was written.
  const day = date && new Date(`${date}T12:00:00`).toLocaleDateString(t.locale, { dateStyle: 'long' })
  return (
    <header className={styles.header}>
      <div>
        <DialogTitle>v{version}</DialogTitle>
        {(isCurrent || isNew) && <Badge variant="brand">{t(isCurrent ? 'changelog.current' : 'changelog.new')}</Badge>}
      </div>
      <p>{day ?? '\u00a0'}</p>
      <ChangelogMascot quiet={!isNew} />
    </header>
  )
}

const lines = ['changelog.orv.look', 'changelog.orv.read', 'changelog.orv.missed'] as const

/** The mascot has something to say when there is news, and keeps quiet for who looks a note up. */
function ChangelogMascot({ quiet }: { quiet: boolean }) {
  const t = useTranslation()
  // Picked once, so that the bubble and the hidden status text say the same and keep to it on
  // later renders. Math.random stays below 1, so the index is 2 at most (0.99 × 3 = 2.97) and the
  // assertion holds.
  const [line] = useState(() => lines[Math.floor(Math.random() * lines.length)]!)
  const [hasFound, setFound] = useState(false)
  useEffect(() => {
    // The mood passed on is 'idle' for the first 900 ms and 'found' after that. The cleanup stops
    // the timer if the dialog closes earlier.
    const timer = setTimeout(() => setFound(true), 900)
    return () => clearTimeout(timer)
  }, [])
  const mood = useFoundOnce<MascotMood>(hasFound ? 'found' : 'idle', true)
  return (
    <>
      <div className={styles.mascot}>
        {!quiet && <MascotSpeechBubble line={t(line)} tail="right" />}
        <Mascot mood={mood} size={88} followPointer />
      </div>
      {!quiet && (
        <VisuallyHidden asChild>
          <p role="status">{t(line)}</p>
        </VisuallyHidden>
      )}
    </>
  )
}

interface PillarJumpBarProps {
  pillars: readonly ChangelogPillar[]
  loading: boolean
  onJump: (pillarId: string) => void
}

function PillarJumpBar({ pillars, loading, onJump }: PillarJumpBarProps) {
  // While the note loads, the bar is rendered without buttons. It is left out only when loading
  // has ended and there are no themes.
  if (!loading && pillars.length === 0) return null
  return (
    <div className={styles.jumps}>
      {pillars.map(({ id, title }) => (
        <Button key={id} size="xs" variant="quiet" onClick={() => onJump(id)}>
          {title}
        </Button>
      ))}
    </div>
  )
}

/** The header says what the first heading does; the themes can be jumped to. */
const changelogHeadingRenderers = (pillarLineIds: ReadonlyMap<number, string>): MarkdownComponents => ({
  h1: () => null,
  h2: ({ children }: ComponentProps<'h2'>) => <h2 className={styles.section}>{children}</h2>,
  // The attribute gives the heading's line in the source. A heading that is not in the map, such
  // as an h3 under the fixes, gets no id and cannot be jumped to.
  h3: ({ children, ...props }: ComponentProps<'h3'> & { 'data-source-start'?: number }) => (
    <h3 id={pillarLineIds.get(Number(props['data-source-start']))} className={styles.pillar}>
      {children}
    </h3>
  ),
})
