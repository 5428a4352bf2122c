/*
 * Shows how the conflicts of a branch update were decided, and how that work progresses.
 * ResolvedConflicts settles whose side git calls "ours" and hands both looks through
 * ResolvedFileHunks to HunkView. ResolvedFileHunks reads the resulting file once for all its
 * hunks, and hunkSources finds each hunk's place in it. Hunks are drawn before that read is over,
 * and gain their surrounding lines when the text arrives. ResolutionTimeline stands apart and
 * builds its list from progress events.
 */
import { CircleCheck, CircleHelp, CircleX, LoaderCircle, TriangleAlert } from 'lucide-react'
import { useId, useState } from 'react'
import type { ResolvedHunk, SyncProgressEvent, SyncResolution } from '#common/git/branch-sync.ts'
import { abbreviatedShaLength } from '#common/git/revisions.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import { CollapsibleGroup } from '#ui/components/surfaces/groups.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { BranchUpdate } from '../update/use-branch-update.tsx'
import { buildResolutionTimeline, type ResolvedFile } from '../conflicts/resolution-timeline.ts'
import { CodeLines, CollapsibleFrame, SideView } from './code-lines.tsx'
import { hunkSources, type HunkSource } from './hunk-placement.ts'
import { useFileAtCommit } from './use-file-at-commit.ts'
import styles from './resolutions.module.css'

interface ResolvedConflictsProps {
  /**
   * Where the repository is, for reading files at a commit. The conflicting file's own path comes
   * from each resolution.
   */
  path: string
  base: string
  update: Pick<BranchUpdate, 'operation' | 'resolutions' | 'summary'>
}

/** How the conflicts of a prepared update were decided, for the person to check. */
export function ResolvedConflicts({ path, base, update }: ResolvedConflictsProps) {
  const t = useTranslation()
  const { operation, resolutions, summary } = update
  // Without resolutions the summary's prose and warnings aren't shown either. The hook above has
  // to run before this return.
  if (resolutions.length === 0) return null
  // The looks follow the person's view: `own` is the branch being updated and `target` is `base`.
  // Which of git's two sides each one belongs to is settled below.
  const own: SideLook = { name: t('sync.oursLabel'), tone: 'ours' }
  const target: SideLook = { name: t('sync.theirsLabel', { base }), tone: 'theirs' }
  // A rebase puts the branch's commits onto the target, so that is "ours" to git.
  const sides = operation === 'rebase' ? { ours: target, theirs: own } : { ours: own, theirs: target }
  return (
    <section className={styles.resolved}>
      <h4 className={styles.heading}>{t('sync.update.ai.resolved', { count: resolutions.length })}</h4>
      {summary?.prose && <p className={styles.hint}>{summary.prose}</p>}
      {/* A merge can break files that had no conflict. */}
      {summary?.needsReview
        .filter(({ file }) => !resolutions.some((resolution) => resolution.file === file))
        .map(({ file, reason }) => (
          <Warning key={`${file} ${reason}`}>{`${file}: ${reason}`}</Warning>
        ))}
      {summary?.verdict === 'unchecked' && <p className={styles.hint}>{t('sync.update.ai.unchecked')}</p>}
      {resolutions.map((resolution, index) => (
        // One file can conflict with several commits.
        <CollapsibleGroup key={index} label={resolution.file} summary={<Confidence {...resolution} />}>
          {resolution.reasoning && <p className={styles.hint}>{resolution.reasoning}</p>}
          {resolution.reviewHint && <Warning>{resolution.reviewHint}</Warning>}
          <ResolvedFileHunks path={path} sides={sides} resolution={resolution} />
        </CollapsibleGroup>
      ))}
    </section>
  )
}

const Warning = ({ children }: { children: string }) => (
  <p className={styles.warning}>
    <TriangleAlert aria-hidden className={iconClass('sm')} />
    <span>{children}</span>
  </p>
)

/**
 * The short line beside a file's name. The triangle only marks that there is a hint; its text is
 * in the body of the group.
 */
function Confidence({ method, confidence, reviewHint }: SyncResolution) {
  const t = useTranslation()
  // A skipped file has no decision to be sure of, so neither a confidence nor the triangle is
  // shown.
  if (method === 'skipped') return t('sync.update.ai.skipped')
  const sureness = t('sync.update.ai.confidence', { confidence })
  return (
    <>
      {method === 'deleted' ? `${t('sync.update.ai.deleted')} · ${sureness}` : sureness}
      {reviewHint && <TriangleAlert aria-label={t('sync.update.ai.look')} className={iconClass('sm', styles.look)} />}
    </>
  )
}

interface SideLook {
  name: string
  tone: 'ours' | 'theirs'
}

/**
 * The keys are git's sides, the values say whose they are. In a rebase the two differ: `ours`
 * holds the target's look, whose tone is `theirs`. Take colours and names from the value, not from
 * the key.
 */
type SideLooks = Record<'ours' | 'theirs', SideLook>

interface ResolvedFileHunksProps {
  path: string
  sides: SideLooks
  resolution: SyncResolution
}

function ResolvedFileHunks({ path, sides, resolution }: ResolvedFileHunksProps) {
  // A resolution without hunks draws nothing here, which leaves only its reasoning and hint in the
  // group.
  const { file, hunks = [], versions } = resolution
  const final = useFileAtCommit(path, versions?.result)
  // hunkSources answers with one entry for each hunk in the same order, so the index joins the two
  // lists. For a file that is loading, missing, binary or too large the list is empty, and each
  // hunk gets an undefined source.
  const sources = final.kind === 'text' ? hunkSources(final.text, hunks) : []
  return hunks.map((hunk, index) => (
    <HunkView
      key={index}
      file={versions?.result?.path ?? file}
      looks={sides}
      hunk={hunk}
      place={{ index: index + 1, total: hunks.length }}
      source={sources[index]}
    />
  ))
}

/**
 * The most unchanged lines shown on either side of a hunk. HunkSource can allow fewer, so that the
 * context doesn't run into a neighbouring conflict.
 */
const contextLines = 3

interface HunkViewProps {
  /**
   * The path in the resulting commit where that is known, otherwise the one in the resolution. It
   * only chooses the language for highlighting.
   */
  file: string
  looks: SideLooks
  hunk: ResolvedHunk
  place: { index: number; total: number }
  /** Without one, the hunk stands alone. */
  source: HunkSource | undefined
}

/** One conflict: what took its place, with the lines around it, or what each side had. */
function HunkView({ file, looks, hunk, place, source }: HunkViewProps) {
  const t = useTranslation()
  const titleId = useId()
  // Each hunk has its own switch, so comparing the sides of one leaves the others as they are.
  const [showsSides, setShowsSides] = useState(false)
  // Without a source the number is the one recorded with the conflict, which doesn't take into
  // account that earlier conflicts may have changed the file's length.
  const start = source?.range.start ?? hunk.startLine
  // The first line after the hunk. For an empty result it equals `start`, so the lines below
  // follow directly on those above.
  const end = start + (source?.range.length ?? 0)
  const above = source?.lines.slice(Math.max(source.first - 1, start - 1 - contextLines), start - 1) ?? []
  const below = source?.lines.slice(end - 1, Math.min(source.last, end - 1 + contextLines)) ?? []
  // The common ancestor stands between the two sides. A text that is undefined drops its section,
  // while an empty one keeps it and says that the side had nothing. All three are numbered from
  // `hunk.startLine`, because they show the conflict and not the final file.
  const sides = [
    { ...looks.ours, text: hunk.ours },
    { tone: 'base', name: t('git.commonAncestor'), text: hunk.base },
    { ...looks.theirs, text: hunk.theirs },
  ] as const
  return (
    <div role="group" aria-labelledby={titleId}>
      <h5 id={titleId} className={styles.hunkTitle}>
        {t('sync.update.ai.view.hunk', place)}
      </h5>
      {hunk.reason && <p className={styles.hint}>{hunk.reason}</p>}
      <CollapsibleFrame
        actions={
          <Button size="xs" variant="ghost" aria-pressed={showsSides} onClick={() => setShowsSides(!showsSides)}>
            {t('sync.update.ai.view.compare')}
          </Button>
        }
      >
        {showsSides ? (
          sides.map(
            ({ tone, name, text }) =>
              text !== undefined && (
                <section key={tone} aria-label={name}>
                  <p className={styles.sideName}>{name}</p>
                  <SideView path={file} text={text} startLine={hunk.startLine} tone={tone} />
                </section>
              ),
          )
        ) : (
          <>
            {above.length > 0 && (
              <CodeLines dimmed path={file} text={above.join('\n')} startLine={start - above.length} />
            )}
            <SideView
              path={file}
              text={hunk.result}
              startLine={start}
              tone={hunk.choice === 'merged' ? undefined : looks[hunk.choice].tone}
            />
            {below.length > 0 && <CodeLines dimmed path={file} text={below.join('\n')} startLine={end} />}
          </>
        )}
      </CollapsibleFrame>
    </div>
  )
}

/**
 * One icon for each state of a file. A new state needs an entry here and a message under
 * `sync.update.ai.file`, as both are looked up by its name.
 */
const fileIcons = { resolving: LoaderCircle, resolved: CircleCheck, skipped: CircleHelp, incomplete: CircleX }

/** The commits at which an update stopped, and what became of their files. */
export function ResolutionTimeline({ events }: { events: readonly SyncProgressEvent[] }) {
  const t = useTranslation()
  // A stop without a commit is listed only until it is settled; one with a commit stays.
  const stops = buildResolutionTimeline(events).filter(({ settled, commit }) => commit || !settled)
  if (stops.length === 0) return null
  const stateText = (state: ResolvedFile['state']) => t(`sync.update.ai.file.${state}`)
  return (
    <ol className={styles.timeline}>
      {stops.map(({ commit, files }, index) => (
        <li key={index}>
          {commit && (
            <p>
              {t('sync.update.stoppedAt', {
                commit: commit.message?.split('\n', 1)[0] || commit.sha.slice(0, abbreviatedShaLength),
              })}
            </p>
          )}
          <ul>
            {files.map(({ file, state }) => {
              const Icon = fileIcons[state]
              return (
                <li key={file}>
                  <Icon aria-label={stateText(state)} className={iconClass('sm', state === 'resolving' && spinning)} />
                  {file}
                </li>
              )
            })}
          </ul>
        </li>
      ))}
    </ol>
  )
}
