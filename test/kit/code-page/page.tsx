/*
 * Draws the changes of a working tree against HEAD and puts `codePage` on the window, so that a
 * script in the browser can time the renderer and reach the selection. The address picks one of
 * two components: one that hands a few diffs straight to the viewer, or one with search, comments
 * and selection. In the latter, the summary gives each file a placeholder, the stack reports which
 * items it has drawn, and those paths are then read and replace their placeholders. The client,
 * the diff source and the selection are made once for the page and shared by what is drawn.
 */
import { CodeView } from '@pierre/diffs/react'
import { useQuery } from '@tanstack/react-query'
import { Suspense, useEffect, useMemo, useState } from 'react'
import type { DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import gitChanges from '#ui/changes/data/git-changes.events.ts'
import { useWorktreeWatchInterest } from '#ui/work/git/worktree-reads.ts'
import { diffFileKey, useBaseDiffSummary, useDiffFiles, useDiffSearch } from '#ui/changes/data/diff-reads.ts'
import { CodeFindBar } from '#ui/changes/code/find/find-bar.tsx'
import { useCodeFind, useUnheldMatches } from '#ui/changes/code/find/use-code-find.ts'
import { buildFileDiff, buildPlaceholderDiff } from '#ui/changes/code/patch/file-diffs.ts'
import { createFullTexts } from '#ui/changes/code/patch/full-texts.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import { createCodeSelection } from '#ui/changes/code/selection/code-selection.ts'
import { DrawnCodeStack as CodeStack } from '#ui/changes/code/view/drawn-code-stack.tsx'
import { FilePath } from '#ui/changes/code/view/file-path.tsx'
import type { ViewerItem } from '#ui/changes/code/viewer-item.ts'
import { NotShownNotice } from '#ui/changes/review/thread/not-shown-notice.tsx'
import { useReviewCommentController } from '#ui/changes/review/use-review-comment-controller.tsx'
import { DiffRenderProvider } from '#ui/shell/theme/diffs/diff-render-provider.tsx'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import { drawPage } from '../draw-page.tsx'

// The changes of a working tree, as the address names it: `?token=…&repository=PATH`. Only files on screen are read. With
// `&task=ID`, comments on them belong to that task.

const parameters = new URLSearchParams(location.search)
const repoPath = parameters.get('repository') ?? ''
const client = createHttpTransport({ token: parameters.get('token') ?? '' })
const source: DiffSource = { kind: 'base', baseSha: 'HEAD' }
/**
 * Stands outside the component so that each render hands the watching hook the same array.
 */
const watchedPaths = [repoPath]
const selection = createCodeSelection()
/**
 * One fixed empty list for the time before the summary arrives. A new `[]` in each render would
 * change the dependencies of the memos below and make them run again.
 */
const noFiles: readonly DiffSummaryFile[] = []

/** With a number, the page shows nothing but the renderer, with so many of the files. */
const bareFiles = Number(parameters.get('bare') ?? 0)

/**
 * What a script can read from outside. `surface` and `readFiles` are filled in by the full page as
 * it draws, so they keep their first values until then, and for good in the bare page.
 */
export const codePage = {
  /** Since the page was asked for. */
  firstColour: () =>
    new Promise<number>((resolve) => {
      // Looks once per frame until a line holds a span with a style of its own. The lines are in
      // the shadow roots of the containers, where a query on the document alone would not find
      // them. If no line is ever coloured, the promise stays open.
      const look = () => {
        const isColoured = [...document.querySelectorAll('diffs-container')].some(({ shadowRoot }) =>
          shadowRoot?.querySelector('[data-line] span[style]'),
        )
        if (isColoured) resolve(performance.now())
        else requestAnimationFrame(look)
      }
      look()
    }),
  /** Milliseconds of one frame. */
  async scrollFrames(frames: number): Promise<number> {
    // Takes the last `div` in document order whose content is over 1000 pixels taller than its
    // box. Without one, the first use of `scroller` below throws, so the files must be drawn and
    // long enough before this is called.
    const [scroller] = [...document.querySelectorAll<HTMLElement>('div')]
      .filter(({ scrollHeight, clientHeight, children }) => scrollHeight > clientHeight + 1000 && children.length > 0)
      .slice(-1)
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
    scroller!.scrollTop = 0
    // Five frames pass before the clock starts, so that the jump to the top is not counted in the
    // result.
    for (let warmUp = 0; warmUp < 5; warmUp++) await nextFrame()
    const start = performance.now()
    for (let frame = 0; frame < frames; frame++) {
      scroller!.scrollBy(0, 60)
      await nextFrame()
    }
    // The mean over the run: 120 frames in 2000 ms give about 16.7.
    return (performance.now() - start) / frames
  },
  surface: undefined as SelectionSurface | undefined,
  selection,
  readFiles: 0,
}
// The names of a module are not global, so without this a script evaluated in the page could not
// find `codePage`.
Object.assign(window, { codePage })

const taskId = parameters.get('task') ?? ''
const home = taskId
  ? { kind: 'home' as const, storeKey: 'worktree', path: '', taskId, worktreeId: '', root: repoPath }
  : { kind: 'no-conversation' as const }
const fileOf = ({ id: path }: ViewerItem) => ({
  path,
  scope: 'working' as const,
  pinned: false,
  baseRevision: 'HEAD',
  partial: false,
})

function BareChanges() {
  const { data } = useQuery({
    queryKey: ['bare'],
    queryFn: async () => {
      const { files } = await client.git.diffBaseSummary(repoPath, 'HEAD')
      // Leaves out the first file of the summary: with `bare=3`, the files at 1, 2 and 3 are read.
      // A shorter summary gives fewer.
      const wanted = files.slice(1, bareFiles + 1).map(({ path }) => ({ path }))
      return client.git.diffFiles(repoPath, { source, files: wanted })
    },
  })
  // Files without a diff to build are dropped. The memo keeps the same items until the query has
  // new data.
  const items = useMemo(
    () =>
      (data ?? []).flatMap(({ files: [file] }) => {
        const fileDiff = file && buildFileDiff(file, 'base')
        return fileDiff ? [{ id: file.path, type: 'diff' as const, fileDiff }] : []
      }),
    [data],
  )
  return (
    <DiffRenderProvider>
      <CodeView items={items} options={{ diffStyle: 'unified' }} style={{ height: '100vh', overflow: 'auto' }} />
    </DiffRenderProvider>
  )
}

function Changes() {
  useWorktreeWatchInterest(watchedPaths)
  const { data } = useBaseDiffSummary(repoPath, 'HEAD')
  const files = data?.files ?? noFiles
  // Paths that have been drawn at least once. The set only grows, so a file that scrolls away
  // stays among those asked for.
  const [wanted, setWanted] = useState<ReadonlySet<string>>(new Set())
  const { loaded } = useDiffFiles(
    repoPath,
    source,
    useMemo(() => files.filter(({ path }) => wanted.has(path)).map(({ path }) => ({ path })), [files, wanted]),
  )
  // `void` matters here: `Object.assign` returns its target, and React takes what an effect
  // returns for its cleanup function.
  useEffect(() => void Object.assign(codePage, { readFiles: loaded.size }), [loaded])
  // The initializer runs for the first render only, so one store of texts lasts as long as the
  // component. One file is asked for at a time, hence the first entry of the answer.
  const [texts] = useState(() =>
    createFullTexts({
      findFile: (name) => ({ path: name, status: 'modified' }),
      readContents: async (file) => (await client.git.getFileContents(repoPath, { ...source, files: [file] }))[0],
      readWholeDiff: async () => undefined,
      onStaleDiff: () => {},
      onNewText: () => {},
    }),
  )
  // The last item built for each path, with the data it came from. It is changed in place, which
  // causes no render by itself.
  const [known] = useState(() => new Map<string, { from: unknown; item: ViewerItem }>())
  const items = useMemo(
    () =>
      files.map((file): ViewerItem => {
        const read = loaded.get(diffFileKey({ path: file.path }))?.files[0]
        const before = known.get(file.path)
        // An item is kept as the same object while its data is the same object, so one file's
        // arrival does not replace the items of the others. A placeholder has version 1; once its
        // file is read, `from` differs and the new item gets version 2.
        if (before?.from === (read ?? file)) return before.item
        const fileDiff = (read && buildFileDiff(read, 'base')) ?? buildPlaceholderDiff(file, 'base')
        const item: ViewerItem = {
          id: file.path,
          type: 'diff',
          fileDiff,
          version: (before?.item.version ?? 0) + 1,
        }
        known.set(file.path, { from: read ?? file, item })
        return item
      }),
    [files, loaded, known],
  )

  const [surface, setSurface] = useState<SelectionSurface>()
  const split = parameters.has('split')
  const review = useReviewCommentController({
    home,
    items,
    fileOf,
    texts,
    selection,
    surface,
    edits: { editedItems: () => [] },
    split,
    viewKey: 'working',
  })
  const controls = useCodeFind({ kind: 'stack', offersScope: true, surface, selection, items, texts })
  const { data: found } = useDiffSearch(repoPath, source, controls.search)
  const unheld = useMemo(
    () =>
      (found?.files ?? [])
        .filter(({ path }) => !loaded.has(path))
        .map(({ path, matches }) => ({ itemId: path, count: matches })),
    [found, loaded],
  )
  useUnheldMatches(controls, unheld)
  // Must stay below the hooks, since React needs the same hooks in the same order in each render.
  if (files.length === 0) return null
  return (
    <div ref={controls.areaRef} style={{ position: 'relative', height: '100vh' }}>
      <CodeFindBar controls={controls} />
      <NotShownNotice review={review} />
      <Suspense>
        <CodeStack
          label="Changes"
          {...review.stackProps}
          items={review.items}
          split={split}
          wrap={false}
          texts={texts}
          selection={selection}
          armedEditor={() => undefined}
          renderCustomHeader={({ id }) => (
            <div style={{ padding: '8px 16px' }}>
              <FilePath path={id} />
            </div>
          )}
          onSurface={(next) => {
            codePage.surface = next
            setSurface(next)
          }}
          onRendered={({ itemIds }) => {
            // The state is set only when a path is new. A new set on each report would render
            // again, which could bring the next report, without end.
            if (itemIds.some((id) => !wanted.has(id))) setWanted(new Set([...wanted, ...itemIds]))
          }}
        />
      </Suspense>
      <ToastHost />
    </div>
  )
}

// A `bare` that is missing, zero or not a number fails this comparison, as `NaN > 0` is false, and
// gives the full page.
drawPage(client, [gitChanges], bareFiles > 0 ? <BareChanges /> : <Changes />)
