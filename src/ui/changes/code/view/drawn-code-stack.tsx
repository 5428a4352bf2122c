/*
 * Draws the list of files in the renderer's virtual view and connects it with selection, the
 * keyboard, the wheel and whoever wants to know which items are in the page. Once the viewer
 * exists, one effect builds the surface and attaches the selection to it, and another reports the
 * rendered items after scrolls and redraws. Both hear of redraws through one shared set of
 * listeners, which the renderer's post-render callback calls. Beside the list, an offer to prime
 * the colours of diffs stands for as long as there is a worker pool.
 */
import { i18n } from '@pierre/diffs'
import { CodeView, useWorkerPool, type CodeViewHandle, type ControlledCodeViewProps } from '@pierre/diffs/react'
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { DiffRenderProvider } from '#ui/shell/theme/diffs/diff-render-provider.tsx'
import { holdRender } from '#ui/shell/theme/diffs/render-caches.ts'
import { buildFileDiff, diffNotesOf, isPlaceholderDiff } from '../patch/file-diffs.ts'
import type { FullTexts } from '../patch/full-texts.ts'
import { codeViewStyles, endedAttribute, unreadAttribute } from '../selection/code-highlights.ts'
import type { CodeSelectionController, CopyFailure } from '../selection/code-selection.ts'
import type { SelectionSurface } from '../selection-surface.ts'
import type { ViewerAnnotation, ViewerItem } from '../viewer-item.ts'
import styles from './code-stack.module.css'
import { createCodeSurface, type Viewer } from './code-surface.ts'
import { diffPriming, type PrimeDiff } from './diff-priming.ts'
import { hiddenMarkStyles, markHiddenCode } from './hidden-marks.ts'
import { scrollTargetOf } from './scroll-keys.ts'
import { useColouredItems } from './use-coloured-items.ts'
import { followSidewaysWheel, followWheel } from './wheel.ts'

type ViewProps = ControlledCodeViewProps<ViewerAnnotation, undefined>

export interface RenderedItemsReport {
  /** The items in the page; when the view is about to be elsewhere, the items that it will show. */
  itemIds: readonly string[]
  /** `landed`: the view jumped. `aimed`: a turn of the wheel will lead there. */
  reason: 'moved' | 'rested' | 'landed' | 'aimed'
  /** 1 goes down. */
  direction: 1 | -1 | 0
  /**
   * Measured when the report is made: for `aimed` it is still the place before the scroll, while
   * `itemIds` are those of the target.
   */
  scrollTop: number
  height: number
  /** Finds which of these items lie outside of the visible part. @uncalled */
  findOutside: (itemIds: readonly string[]) => string[]
}

export interface CodeStackProps extends Pick<
  ViewProps,
  | 'renderCustomHeader'
  | 'renderAnnotation'
  | 'renderGutterUtility'
  | 'renderCodeViewHeader'
  | 'renderCodeViewFooter'
  | 'selectedLines'
  | 'onSelectedLinesChange'
  | 'onItemEditChange'
  | 'onItemEditComplete'
  | 'getEditStateKey'
  | 'editorOptions'
> {
  label: string
  items: readonly ViewerItem[]
  split: boolean
  wrap: boolean
  texts: FullTexts
  selection: CodeSelectionController
  armedEditor: EditController['armedEditor']
  /** More options of the renderer, such as what a click on a line number does. */
  options?: ViewProps['options']
  /**
   * Gets the surface once the viewer is there, and undefined when that surface is detached, also
   * before a new one takes its place.
   */
  onSurface: (surface: SelectionSurface | undefined) => void
  onRendered: (report: RenderedItemsReport) => void
}

const headerHeightPx = 36
/**
 * Each report starts this wait anew, so `rested` comes only after 150 ms without another report.
 */
const restMs = 150

/** All files below each other, of which only what is visible is in the page. */
export function DrawnCodeStack(props: CodeStackProps) {
  return (
    <DiffRenderProvider>
      <PrimingOffer />
      <Stack {...props} />
    </DiffRenderProvider>
  )
}

/**
 * A component of its own because the hook has to run below the provider that it reads the pool
 * from.
 */
function PrimingOffer() {
  const pool = useWorkerPool()
  useEffect(() => {
    if (!pool) return
    const prime: PrimeDiff = async (file, sourceKey) => {
      // Resolves without doing anything while the pool isn't ready or when no diff can be built,
      // so callers needn't check first.
      const diff = pool.isInitialized() && buildFileDiff(file, sourceKey)
      if (diff) await pool.primeDiffHighlightCache(diff)
    }
    diffPriming.set(prime)
    return () => {
      // Clears only its own offer: by now another stack may have put its function there.
      if (diffPriming.read() === prime) diffPriming.set(null)
    }
  }, [pool])
  return null
}

function Stack({
  label,
  items,
  split,
  wrap,
  texts,
  selection,
  armedEditor,
  options,
  onSurface,
  onRendered,
  ...view
}: CodeStackProps) {
  const t = useTranslation()
  const root = useRef<HTMLDivElement>(null)
  const coloured = useColouredItems(items)
  // Held as state, not in a ref, so that the effects below run again when the viewer appears.
  const [handle, setHandle] = useState<CodeViewHandle<ViewerAnnotation, undefined> | null>(null)
  const viewer = handle?.getInstance()
  // Made once for the life of the component. Both the surface and the reports add listeners here,
  // and `onPostRender` calls them.
  const [rows] = useState(() => new ListenerSet<void>())
  useLayoutEffect(() => i18n.set({ locale: t.locale, messages: rendererMessages(t) }), [t])

  // These read the latest props without being dependencies. Otherwise each new list of items would
  // detach the selection and restart the reports.
  const readItems = useEffectEvent(() => items)
  const findEditor = useEffectEvent(armedEditor)
  const reportSurface = useEffectEvent(onSurface)
  const reportRendered = useEffectEvent(onRendered)
  const reportCopyFailure = useEffectEvent((reason: CopyFailure) => {
    const title = t(reason === 'load' ? 'codeView.copy.failed' : 'codeView.copy.clipboardFailed')
    toast.error({ id: `code-view-copy-failed-${reason}`, title })
  })

  useEffect(() => {
    if (!viewer || !root.current) return
    const surface = createCodeSurface({
      root: root.current,
      viewer,
      items: () => readItems(),
      texts,
      armedEditor: (itemId) => findEditor(itemId),
      onRowsChanged: (listener) => rows.add(listener),
    })
    reportSurface(surface)
    const detach = selection.attach(surface, (reason) => reportCopyFailure(reason))
    // The selection lets go of the surface before the parent hears that it is gone.
    return () => {
      detach()
      reportSurface(undefined)
    }
  }, [viewer, texts, selection, rows])

  useEffect(() => {
    if (!viewer) return
    let frame = 0
    let lastTop = viewer.getScrollTop()
    let restTimer: ReturnType<typeof setTimeout> | undefined
    let releases: (() => void)[] = []
    const reportItems = (
      itemIds: readonly string[],
      reason: RenderedItemsReport['reason'],
      direction: RenderedItemsReport['direction'],
    ) => {
      const [scrollTop, height] = [viewer.getScrollTop(), viewer.getHeight()]
      reportRendered({
        itemIds,
        reason,
        direction,
        scrollTop,
        height,
        findOutside: (ids) => {
          // Uses the offsets of the report but the items of the moment of the call. For an `aimed`
          // report the visible part is therefore the one being left.
          const inside = new Set(findItemsBetween(viewer, readItems(), scrollTop, scrollTop + height))
          return ids.filter((id) => !inside.has(id))
        },
      })
    }
    const report = () => {
      frame = 0
      const rendered = viewer.getRenderedItems()
      // Items without a cache key have nothing to hold and drop out.
      const held = rendered.flatMap(({ item }) => (item.type === 'diff' ? item.fileDiff : item.file).cacheKey ?? [])
      const before = releases
      // The new holds are taken before the old ones are released. In the other order, an item that
      // stays in the page would be without a hold in between.
      releases = held.map(holdRender)
      for (const release of before) release()
      const distance = viewer.getScrollTop() - lastTop
      lastTop += distance
      // With a view 800 high, going from 100 to 1000 is a distance of 900 and counts as `landed`,
      // while going from 100 to 500 is `moved`. A report after a mere redraw has distance 0, hence
      // `moved` with direction 0.
      const reason = Math.abs(distance) > viewer.getHeight() ? 'landed' : 'moved'
      const ids = rendered.map(({ id }) => id)
      reportItems(ids, reason, Math.sign(distance) as 1 | -1 | 0)
      clearTimeout(restTimer)
      restTimer = setTimeout(() => reportItems(ids, 'rested', 0), restMs)
    }
    const schedule = () => {
      // A frame id is never 0, so a non-zero value means that a report is already waiting. Many
      // scroll events and redraws in one frame thus give one report.
      frame ||= requestAnimationFrame(report)
    }
    const list = viewer.getContainerElement()
    const stops = [viewer.subscribeToScroll(schedule), rows.add(schedule)]
    if (list) {
      // Sideways scrolling goes to the item with the selection if that is rendered, else to the
      // first rendered one. The code sits in a shadow root, so it can't be found from the list
      // itself.
      const findActiveBlock = () => {
        const active = selection.current()?.doc.itemId
        const hosts = viewer.getRenderedItems()
        const host = hosts.find(({ id }) => id === active) ?? hosts[0]
        return host?.element.shadowRoot?.querySelector<HTMLElement>('[data-code]') ?? undefined
      }
      stops.push(
        followSidewaysWheel(list, findActiveBlock),
        followWheel({
          list,
          offset: () => viewer.getScrollTop(),
          maxOffset: () => viewer.getScrollHeight() - viewer.getHeight(),
          // Reports the items around the target before the view gets there, so that they can be
          // prepared in advance.
          onSettled: (target, direction) =>
            reportItems(
              findItemsBetween(viewer, readItems(), target, target + viewer.getHeight()),
              'aimed',
              direction === 'down' ? 1 : -1,
            ),
        }),
      )
    }
    // The first report, without waiting for a scroll.
    schedule()
    return () => {
      // `releases` is read here, at cleanup, so these are the holds of the last report. Cancelling
      // the frame keeps a late report from taking new ones that nobody would release.
      for (const stop of [...stops, ...releases]) stop()
      cancelAnimationFrame(frame)
      clearTimeout(restTimer)
    }
  }, [viewer, rows, selection])

  // What stands above `...options` are defaults that the caller can replace; what stands below is
  // fixed by this component. `unsafeCSS` is joined instead, with the caller's part last so that it
  // wins over equal rules.
  const viewOptions = useMemo((): ViewProps['options'] => {
    let isNoticed = false
    return {
      stickyHeaders: true,
      hunkSeparators: 'line-info',
      itemMetrics: { diffHeaderHeight: headerHeightPx },
      layout: { paddingTop: 0, paddingBottom: 0, gap: 8 },
      ...options,
      diffStyle: split ? 'split' : 'unified',
      overflow: wrap ? 'wrap' : 'scroll',
      searchOptions: { disableShortcuts: true },
      unsafeCSS: [
        codeViewStyles,
        hiddenMarkStyles,
        nameUtilityButton(t('codeView.commentOnLine')),
        options?.unsafeCSS,
      ].join('\n'),
      loadDiffFiles: async (diff) => {
        const { files } = await texts.load(diff)
        return files.oldFile ? { oldFile: files.oldFile, newFile: files.newFile } : { ...files, oldFile: null }
      },
      // Once for all the items of a frame.
      onPostRender(...[node, , , { item }]: [HTMLElement, unknown, unknown, { item: ViewerItem }]) {
        markHiddenCode(node)
        const diff = item.type === 'diff' ? item.fileDiff : undefined
        node.toggleAttribute(unreadAttribute, diff !== undefined && isPlaceholderDiff(diff))
        node.toggleAttribute(endedAttribute, diff?.isPartial === true && diffNotesOf(diff)?.endsWithLastHunk === true)
        // The first item drawn queues a microtask and the others return early. If five items are
        // drawn in one go, the listeners run once, after all five.
        if (isNoticed) return
        isNoticed = true
        queueMicrotask(() => {
          isNoticed = false
          rows.call()
        })
      },
    }
  }, [options, split, wrap, texts, rows, t])

  /** The browser scrolls only what has the focus itself, or is around it. */
  function scrollByKey(event: KeyboardEvent) {
    const { ctrlKey, metaKey, altKey, target, currentTarget } = event
    // Only keys pressed on the stack itself scroll. Those from an element inside, such as an
    // editor or a button, keep their own meaning, as do combinations with Ctrl, Meta or Alt.
    if (!viewer || event.defaultPrevented || target !== currentTarget || ctrlKey || metaKey || altKey) return
    const [top, height] = [viewer.getScrollTop(), viewer.getHeight()]
    // When the list is shorter than the view, `maxTop` is negative; `scrollTargetOf` then still
    // answers 0 or nothing.
    const position = scrollTargetOf(event, { top, height, maxTop: viewer.getScrollHeight() - height })
    if (position === undefined) return
    event.preventDefault()
    viewer.scrollTo({ type: 'position', position })
  }

  return (
    <div
      ref={root}
      role="group"
      aria-label={label}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- code is selected and copied with the keys
      tabIndex={0}
      className={styles.stack}
      onKeyDown={scrollByKey}
    >
      <CodeView<ViewerAnnotation>
        {...view}
        ref={setHandle}
        items={coloured}
        options={viewOptions}
        className={styles.scroller}
      />
    </div>
  )
}

/** The items that lie in a stretch of the list, which may not be drawn. */
function findItemsBetween(
  viewer: Pick<Viewer, 'getTopForItem'>,
  items: readonly ViewerItem[],
  top: number,
  bottom: number,
): string[] {
  // An item whose place the viewer doesn't know counts as below everything.
  const topOf = (index: number) => viewer.getTopForItem(items[index]!.id) ?? Infinity
  let [from, to] = [0, items.length]
  // Halves the range until `from` is the last item that starts at or above `top`, which needs the
  // items in their order on the page. With tops 0, 100, 300 and 600 and a stretch from 150 to 350,
  // the range shrinks from 0–4 to 0–2 to 1–2, so the search starts at the item at 100; the one at
  // 300 is added, and the one at 600 ends it.
  while (to - from > 1) {
    const middle = (from + to) >> 1
    if (topOf(middle) <= top) from = middle
    else to = middle
  }
  const found: string[] = []
  // The item at `from` is taken without a look at its top, so the result is empty only for an
  // empty list.
  for (let index = from; index < items.length && (index === from || topOf(index) < bottom); index++) {
    found.push(items[index]!.id)
  }
  return found
}

/** The renderer makes the button beside a line, and takes no name for it. */
const nameUtilityButton = (name: string) =>
  `[data-utility-button]::before { position: absolute; content: '' / ${JSON.stringify(name)}; }`

/**
 * The renderer chooses the plural form itself, so it gets both as one ICU message. Passing `#` as
 * the count leaves that sign in the text, and the plural format puts the number in its place.
 */
function rendererMessages(t: Translator) {
  const [one, other] = [1, '#'].map((count) => t('codeView.unchangedLines', { count }))
  return {
    unmodifiedLines: `{count, plural, one {${one}} other {${other}}}`,
    unknownUnmodifiedLines: t('codeView.unreadLines'),
    expandAll: t('codeView.expandAll'),
    expandLine: t('codeView.expandLine'),
    noNewlineAtEndOfFile: t('codeView.noFinalLineBreak'),
  }
}
