/*
 * Searches the lines that an attached surface shows and turns the outcome into a view object,
 * painted highlights and a spoken message. A search builds a corpus from the surface's items,
 * hands its texts to `runSearch` and folds the answer into `state`. The figures in the view, the
 * painted ranges and the announcement are then derived from `state`, so it has to be assigned
 * before `update`, `paint` and `announce` run. Nothing is searched unless a surface is attached
 * and the bar is open; settings, unheld items and the query are kept for the next search.
 */
import type { FindOptions } from '#common/text/find-in-text.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { comparePositions, documentOf, orderSelection, type CodeSelection } from '../code-documents.ts'
import { drawnLinesOf, lineRange, type LineReference } from '../rows/drawn-lines.ts'
import { codeHighlights, paintCode } from '../selection/code-highlights.ts'
import type { CodeSelectionController } from '../selection/code-selection.ts'
import { isWordText, wordRangeAt } from '../selection/copy-text.ts'
import type { SelectionSurface } from '../selection-surface.ts'
import { buildCorpus, type FindScope } from './find-corpus.ts'
import { matchLimit, type TextMatch } from './find-matches.ts'
import { applySearch, noFind, ordinalOf, stepFind, totalOf, type CodePlace, type UnheldItem } from './find-state.ts'
import { runSearch } from './run-search.ts'

export interface FindSettings {
  options: Required<FindOptions>
  scope: FindScope
}

/** What the find bar shows. */
export interface CodeFindView {
  isOpen: boolean
  /** Another value for each time that the field is to take the focus. */
  focusRequests: number
  query: string
  isSearching: boolean
  /** Why the expression can't be used. */
  error?: string
  /** From 1; 0 without a current match. */
  ordinal: number
  total: number
  capped: boolean
}

/** Finds text in the lines of a view, and leads to files whose lines aren't there yet. */
export interface CodeFind {
  view: () => CodeFindView
  subscribe: (listener: () => void) => () => void
  /** Answers the function that ends it. */
  attach: (surface: SelectionSurface) => () => void
  configure: (settings: FindSettings) => void
  setUnheld: (items: readonly UnheldItem[]) => void
  /** The view shows other lines than before. */
  refresh: () => void
  /**
   * With `step`, find moves on from the selection as soon as the results are in.
   */
  openFind: (options?: { focus?: boolean; step?: 1 | -1 }) => void
  close: () => void
  step: (direction: 1 | -1) => void
  setQuery: (query: string) => void
}

const spokenLineLength = 100
/** While somebody writes, the lines change many times a second. */
export const refreshDelayMs = 100

export function createCodeFind(selection: CodeSelectionController): CodeFind {
  const owner = {}
  const changes = new ListenerSet<void>()
  let surface: SelectionSurface | undefined
  let settings: FindSettings = { options: { matchCase: false, wholeWord: false, regex: false }, scope: 'files' }
  let unheld: readonly UnheldItem[] = []
  let state = noFind
  // Rebuilt after each search, by `lineKey`. It holds the same objects as `state.matches`; `paint`
  // knows the current match by identity, so copies would never be painted as current.
  let matchesByLine = new Map<string, TextMatch[]>()
  /** What find selected, or what was selected when the bar opened: steps go on from the current match then. */
  let known: CodeSelection | undefined
  /** Where the caret of each editor was at that time. */
  const knownCarets = new Map<string, string>()
  /** The versions of the texts in which the matches were found. */
  let searchedEdits = new Map<string, number>()
  let editTimer: ReturnType<typeof setTimeout> | undefined
  // Does nothing until a first search replaces it, so callers needn't check whether one is
  // running.
  let endSearch = () => {}
  let view: CodeFindView = {
    isOpen: false,
    focusRequests: 0,
    query: '',
    isSearching: false,
    ordinal: 0,
    total: 0,
    capped: false,
  }

  // The three figures come last, so `change` can't override them, and `update({})` is enough to
  // publish a new `state`. The view is replaced, not altered. A key can't be removed this way,
  // which is why `search` takes `error` out itself.
  function update(change: Partial<CodeFindView>) {
    view = { ...view, ...change, ordinal: ordinalOf(state), total: totalOf(state), capped: state.capped }
    changes.call()
  }

  const lineKey = ({ doc, line }: Pick<LineReference, 'doc' | 'line'>) => `${doc.side} ${line} ${doc.itemId}`

  // Only lines drawn at the moment get ranges, so this has to run again when the rows change. When
  // find is closed, has no matches or has no surface, both lists are still passed on, empty.
  function paint() {
    const all: StaticRange[] = []
    const current: StaticRange[] = []
    if (view.isOpen && matchesByLine.size > 0) {
      for (const drawn of surface?.hosts().flatMap(drawnLinesOf) ?? []) {
        // A diff's context lines are in the corpus under the new side only, so a drawn line
        // without matches under its own key tries that of its mirror.
        const matches = matchesByLine.get(lineKey(drawn)) ?? (drawn.mirror && matchesByLine.get(lineKey(drawn.mirror)))
        for (const match of matches ?? []) {
          const isCurrent = !state.heading && match === state.matches[state.current]
          ;(isCurrent ? current : all).push(lineRange(drawn.element, match.start, match.end))
        }
      }
    }
    paintCode(codeHighlights.match, owner, all)
    paintCode(codeHighlights.currentMatch, owner, current)
  }

  // Reads `view`, so it must follow `update`. Columns count from 0 in a match and from 1 when
  // spoken: a match that starts at 4 is read out as column 5.
  function announce(isCapNew: boolean) {
    const { query, total, ordinal } = view
    const limit = translate('codeFind.countLimit', { limit: matchLimit.toLocaleString(translate.locale) })
    const spokenTotal = state.capped ? limit : total.toLocaleString(translate.locale)
    const describe = () => {
      if (query === '') return translate('codeFind.aria.noResultsEmpty')
      if (total === 0) return translate('codeFind.aria.noResultsFor', { query })
      const match = state.matches[state.current]
      if (!match || state.heading) return translate('codeFind.aria.noCurrent', { label: spokenTotal, query })
      const { text, line } = state.corpus.units[match.unit]!
      return translate('codeFind.aria.currentMatch', {
        lineText: text.trim().slice(0, spokenLineLength),
        label: translate('codeFind.count', { current: ordinal.toLocaleString(translate.locale), total: spokenTotal }),
        query,
        line,
        column: match.start + 1,
      })
    }
    const note = translate('codeFind.limitTooltip', { limit: matchLimit.toLocaleString(translate.locale) })
    announceText(isCapNew ? translate('codeFind.aria.withLimitNote', { text: describe(), note }) : describe())
  }

  function goToCurrent() {
    if (!surface) return
    const { heading } = state
    // Find rests on a file whose lines aren't held. There is no match to select, so only the top
    // of the file is brought into view.
    if (heading) {
      const doc = { itemId: heading.itemId, side: 'new' } as const
      surface.revealPosition(doc, { line: 1, column: 0 }, { align: 'center', focus: false })
      return
    }
    const match = state.matches[state.current]
    if (!match) return
    const { doc, line, text } = state.corpus.units[match.unit]!
    const [start, end] = [match.start, match.end].map((column) => ({ line, column }))
    // While the item is edited, the code selection is cleared, and the copy fallback supplies the
    // matched text unless the match is in a removed line.
    const isEdited = surface.armedEditor(doc.itemId) !== undefined
    selection.set(isEdited ? undefined : { doc, anchor: start!, active: end! })
    selection.setCopyFallback(isEdited && doc.side !== 'old' ? () => text.slice(match.start, match.end) : undefined)
    // Has to come after the selection is set. Otherwise find's own selection would look like a
    // move by the person, and the next step would start from it instead of from the current match.
    noteSelection()
    surface.revealPosition(doc, start!, { align: 'center', focus: false })
  }

  interface SearchStart {
    /** A search that the person didn't ask for leaves the view where it is. */
    goes: boolean
    speaks: boolean
    fresh?: boolean
    from?: CodePlace | undefined
    onDone?: () => void
  }

  function search({ goes, speaks, fresh = false, from, onDone }: SearchStart) {
    endSearch()
    if (!surface || !view.isOpen) return
    const { documents, armedEditor, itemOrder } = surface
    const items = itemOrder().map((id) => ({ id, documents: documents(id), editor: armedEditor(id) }))
    // Noted before the search starts, so that typing while it runs still counts as a change in
    // `followRows`.
    searchedEdits = new Map(items.flatMap(({ id, editor }) => (editor ? [[id, editor.version] as const] : [])))
    const corpus = buildCorpus(items, settings.scope)
    const { query } = view
    // `runSearch` may answer before it returns. Without this flag the code after the call would
    // then set `isSearching` again, with no result left to clear it.
    let isDone = false
    endSearch = runSearch(
      corpus.units.map(({ text }) => text),
      query,
      settings.options,
      (result) => {
        isDone = true
        const before = fresh ? noFind : state
        // With an empty query or a faulty expression, no unheld file is offered as a place to go.
        const held = query === '' || result.error !== undefined ? [] : unheld
        state = applySearch(before, { corpus, result, unheld: held, from })
        matchesByLine = Map.groupBy(state.matches, ({ unit }) => lineKey(corpus.units[unit]!))
        // `update` only adds or overwrites keys, so an old error would outlive a valid expression
        // if it weren't taken out here.
        const { error: _before, ...rest } = view
        view = rest
        update({ isSearching: false, ...(result.error !== undefined && { error: result.error }) })
        // A file that find rested on is there now.
        const hasArrived = before.heading !== undefined && !state.heading
        if (goes || hasArrived) goToCurrent()
        paint()
        if (speaks) announce(state.capped && !before.capped)
        onDone?.()
      },
    )
    if (isDone) return
    // What was wrong with the expression before says nothing of this one, which may take long.
    const { error: _earlier, ...rest } = view
    view = rest
    update({ isSearching: true })
  }

  /** What the person selected, in the code or in an open editor. */
  function readSelection(): { start: CodePlace; end: CodePlace; text?: string | undefined } | undefined {
    // The code selection goes before the editors; among those, the first drawn one with a
    // selection counts. `text` is the line where the selection starts, and is missing if that line
    // isn't held.
    const selected = selection.current()
    if (selected) {
      const { doc } = selected
      const { start, end } = orderSelection(selected)
      const text = documentOf(surface?.documents(doc.itemId), doc.side)?.lineText(start.line)
      return { start: { doc, position: start }, end: { doc, position: end }, text }
    }
    for (const { itemId, editor } of drawnEditors()) {
      const range = editor.selection()
      if (!range) continue
      const doc = { itemId, side: surface?.documents(itemId)?.kind === 'diff' ? 'new' : 'file' } as const
      const [start, end] = [range.start, range.end].map((position) => ({ doc, position }))
      return { start: start!, end: end!, text: editor.getLineText(range.start.line) }
    }
    return undefined
  }

  const drawnEditors = () =>
    surface?.hosts().flatMap(({ itemId }) => {
      const editor = surface!.armedEditor(itemId)
      return editor ? [{ itemId, editor }] : []
    }) ?? []

  function noteSelection() {
    known = selection.current()
    // Kept as JSON so that carets compare by value. An undefined selection stays undefined, which
    // equals the missing entry of an editor not noted yet, so neither counts as a move.
    for (const { itemId, editor } of drawnEditors()) knownCarets.set(itemId, JSON.stringify(editor.selection()))
  }

  const hasSelectionMoved = () =>
    selection.current() !== known ||
    drawnEditors().some(({ itemId, editor }) => knownCarets.get(itemId) !== JSON.stringify(editor.selection()))

  /** What is typed into an editor changes the lines, and nothing else tells of it. */
  function followRows() {
    paint()
    // An editor that was opened after the last search has no version noted, so it counts as typed
    // in too.
    const isTyped = drawnEditors().some(({ itemId, editor }) => searchedEdits.get(itemId) !== editor.version)
    if (!view.isOpen || !isTyped) return
    // Each further change starts the wait anew: a quick run of keys leads to one search, 100 ms
    // after the last of them.
    clearTimeout(editTimer)
    editTimer = setTimeout(() => search({ goes: false, speaks: false }), refreshDelayMs)
  }

  // Only a selection within one line gives a seed: columns 6 to 11 of `const total = 1` give
  // `total`. A bare caret gives the word around it, or nothing where there is no word.
  function readSeed(): string | undefined {
    const { start, end, text } = readSelection() ?? {}
    if (!start || !end || text === undefined || start.position.line !== end.position.line) return undefined
    if (comparePositions(start.position, end.position) !== 0) {
      return text.slice(start.position.column, end.position.column)
    }
    const word = wordRangeAt(text, start.position.column)
    const around = text.slice(word.start, word.end)
    return isWordText(around) ? around : undefined
  }

  // The default is worked out at each call: a selection moved since find last noted it becomes the
  // starting point, otherwise the current match is.
  function step(direction: 1 | -1, fromSelection = hasSelectionMoved()) {
    const next = stepFind(state, direction, fromSelection ? readSelection() : undefined)
    if (next === state) return
    state = next
    goToCurrent()
    update({})
    paint()
    announce(false)
  }

  return {
    view: () => view,
    subscribe: (listener) => changes.add(listener),
    attach(next) {
      surface = next
      const stop = next.onRowsChanged(followRows)
      search({ goes: false, speaks: false })
      return () => {
        stop()
        clearTimeout(editTimer)
        endSearch()
        // Cleared before `paint`, which then finds no hosts. `state` and the query stay, so a
        // later attach searches for the same text.
        surface = undefined
        paint()
      }
    },
    configure(next) {
      // Compared by content, so that a new but equal object doesn't move the view or speak again.
      const isSame = JSON.stringify(next) === JSON.stringify(settings)
      settings = next
      if (!isSame) search({ goes: true, speaks: true })
    },
    setUnheld(items) {
      unheld = items
      search({ goes: false, speaks: false })
    },
    refresh: () => search({ goes: false, speaks: false }),
    openFind({ focus = true, step: direction } = {}) {
      const wasOpen = view.isOpen
      const seed = readSeed()
      // With expressions on, the seed is escaped to find just itself: `a.b` taken from the code
      // doesn't match `axb`.
      const seeded = seed && settings.options.regex ? RegExp.escape(seed) : seed
      noteSelection()
      const focusRequests = view.focusRequests + (focus ? 1 : 0)
      // An empty or missing seed keeps the last query.
      update({ isOpen: true, focusRequests, query: seeded || view.query })
      const from = readSelection()?.start
      // `true` is needed: the selection was noted a moment ago, so `step` by itself would see no
      // move and wouldn't start from it.
      const onDone = direction && (() => step(direction, true))
      search({ goes: false, speaks: true, fresh: !wasOpen, from, ...(onDone && { onDone }) })
    },
    close() {
      // `isSearching` is reset below because a search that is ended here can't do it any more. The
      // query stays in the view for the next opening.
      endSearch()
      selection.setCopyFallback(undefined)
      update({ isOpen: false, isSearching: false })
      paint()
      surface?.root.focus({ preventScroll: true })
    },
    step,
    setQuery(query) {
      if (query === view.query) return
      // Published before the search, so that the field shows what was typed even if the results
      // take long.
      update({ query })
      search({ goes: true, speaks: true })
    },
  }
}
