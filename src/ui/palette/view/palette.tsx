/*
 * Holds the state of the palette: text, tab, scope, highlight and the requests that keys can
 * answer. Text and view go to the rows of the current tab, partly deferred so that typing stays
 * quick, and the rows report back through the frame with a results key and their answerable
 * requests. `onKeyDown` sees keys before the field and the list do, and uses these reports to
 * decide whether a key may act on what is shown. The text travels by context and the rest by the
 * memoized frame, so that a keystroke doesn't redraw everything.
 */
import { useRouter } from '@tanstack/react-router'
import { useCallback, useDeferredValue, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { textOf } from '#common/json/read.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useEffectiveCombo } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { isMacPlatform, matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { CommandInput, CommandItems, CommandList, type HighlightCause } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePaletteAnswers } from '#ui/session/answers/use-palette-answers.ts'
import { nextTab, paletteTabs, scopeTaskId, viewOfTab, type PaletteTab, type PaletteView } from '../palette-view.ts'
import { AllRows } from './all-rows.tsx'
import { answerCombos, AnswerKeyHints, KeyHint } from './answer-buttons.tsx'
import { ChatRows } from './chat-rows.tsx'
import { CommandRows } from './command-rows.tsx'
import { FileRows } from './file-rows.tsx'
import styles from './palette.module.css'
import { HighlightContext, rowMenuSelector } from './row-menu.tsx'
import { rowId } from './row.tsx'
import { ScopeMenu } from './scope-menu.tsx'
import { ShortcutEditor } from './shortcut-editor.tsx'
import { PaletteQueryContext, type AnswerableRow, type PaletteFrame } from './frame.ts'

/**
 * The keys must cover each `kind` of a view. The components take nothing but `frame`, which is why
 * one expression below can draw whichever tab is shown.
 */
const rowsOf = { all: AllRows, files: FileRows, transcripts: ChatRows, commands: CommandRows }

interface PaletteProps {
  firstTab: PaletteTab
  /** What was typed before the field was there. */
  firstText: string
  onClose: () => void
}

/** One field that finds tasks, files, chats, to-dos and commands, and answers what waits. */
export function Palette({ firstTab, firstText, onClose }: PaletteProps) {
  const t = useTranslation()
  const router = useRouter()
  // For `/task-detail/abc/files` the captured part is `abc`. It is read once when the palette
  // opens, so later navigation doesn't shift the scope.
  const [taskId] = useState(() => textOf(/^\/task-detail\/([^/]+)/.exec(router.latestLocation.pathname)?.[1]))
  const [view, setView] = useState<PaletteView>(() => viewOfTab(firstTab, taskId))
  const [text, setText] = useState(firstText)
  const shownView = useDeferredValue(view)
  // The few rows of the first tab come with the key itself; longer lists let the field go first.
  const laterText = useDeferredValue(view.kind === 'all' ? '' : text)
  // On the first tab this is the text itself. Elsewhere it may lag: after typing `ab`, the field
  // shows `ab` while the rows are still those for `a`.
  const query = shownView.kind === 'all' ? text : laterText
  const [shownKey, setShownKey] = useState('')
  const [highlight, setHighlight] = useState<{ id: string | undefined; cause: HighlightCause }>()
  const onHighlight = useCallback(
    (id: string | undefined, cause: HighlightCause) => setHighlight({ id, cause }),
    [setHighlight],
  )
  const [isChoosingScope, setChoosingScope] = useState(false)
  const scopeCombo = useEffectiveCombo(isMacPlatform() ? 'palette-scope-mac' : 'palette-scope')
  const answers = usePaletteAnswers()
  const field = useRef<HTMLInputElement>(null)
  // Undefined while the shortcut editor is closed. The rows set it through the frame, and closing
  // the editor clears it.
  const [editedCommand, changeShortcut] = useState<string>()
  const [answerable, setAnswerable] = useState<readonly AnswerableRow[]>([])
  // `isBehind` is about drawing, when text or tab have moved on and the rows haven't followed yet.
  // `stale` is about data, when the rows follow the text but their results are still on the way.
  const isBehind = text !== query || view !== shownView
  const showsOldRows = isBehind || shownKey === 'stale'

  /** Whoever has clicked for it writes on in the field. */
  const changeView = (next: PaletteView) => {
    setView(next)
    field.current?.focus()
  }
  // Leaving out `next` keeps the typed text, whereas an empty string clears it; hence the test for
  // undefined and not for a falsy value.
  const showTab = (tab: PaletteTab, next?: string) => {
    changeView(viewOfTab(tab, taskId))
    if (next !== undefined) setText(next)
  }
  const hasQuery = query.trim() !== ''
  // The frame has to stay the same object while someone types, because `rows` is memoized on it.
  // `hasQuery` changes only between blank and not blank, so going from `a` to `ab` leaves the
  // frame alone. `showTab` may be captured from an earlier render, which is fine as long as it
  // uses only setters, the ref and `taskId`.
  const frame: PaletteFrame = useMemo(
    () => ({
      taskId,
      view: shownView,
      hasQuery,
      close: onClose,
      showTab,
      answers,
      setAnswerable,
      changeShortcut,
      setResultsKey: setShownKey,
    }),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- `showTab` only reads what stays the same
    [taskId, shownView, hasQuery, onClose, answers],
  )

  // A key changes only what follows the text, and a move the highlight.
  const rows = useMemo(() => {
    const Rows = rowsOf[shownView.kind]
    return <Rows frame={frame} />
  }, [shownView.kind, frame])

  // A request that took the place of another one is answered only after the person has moved.
  const isUnseen = highlight?.cause === 'gone'
  // The highlight is known by element id and the requests by plain value, so the value goes
  // through `rowId` first. It stays undefined when the highlighted row has nothing to answer.
  const highlighted = isUnseen ? undefined : answerable.find(({ value }) => rowId(value) === highlight?.id)

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    // Keys that belong to an input method's composition are left to it; Enter, for one, may only
    // confirm a word.
    if (event.nativeEvent.isComposing) return
    const stop = () => {
      event.preventDefault()
      event.stopPropagation()
    }
    if (scopeCombo && 'scope' in view && matchesCombo(event.nativeEvent, scopeCombo)) {
      stop()
      // A held key is swallowed too, but opens the menu just once.
      if (!event.repeat) setChoosingScope(true)
      return
    }
    if (matchesCombo(event.nativeEvent, 'Alt+Enter')) {
      stop()
      // While the rows lag behind, the highlight may belong to a row that is about to go, so no
      // menu is opened. The key is swallowed all the same.
      if (isBehind || highlight?.id === undefined) return
      // The menu button is looked up from the parent of the highlighted element, so a row's
      // controls must stay under that same parent.
      document.getElementById(highlight.id)?.parentElement?.querySelector<HTMLElement>(rowMenuSelector)?.click()
      return
    }
    if (matchesCombo(event.nativeEvent, 'Shift+Tab')) {
      stop()
      // Steps forward in spite of the Shift; only the left arrow below goes back.
      showTab(nextTab(view.kind, 1))
      return
    }
    const [denies, allows] = [answerCombos.deny, answerCombos.allow].map((combo) =>
      matchesCombo(event.nativeEvent, combo),
    )
    // Someone may be about to answer a request that has just vanished. The key is swallowed, so it
    // neither answers the row that took the highlight nor does anything else.
    if ((denies || allows) && isUnseen) return stop()
    // The sheet's own deny or allow answer, if it offers one. Otherwise the key goes on to the
    // checks below.
    const answer = highlighted && ((denies && highlighted.sheet.deny) || (allows && highlighted.sheet.allow))
    if (answer) {
      stop()
      // A held key must not go on to answer the next request, and rows that lag behind must not be
      // answered at all.
      if (!event.repeat && !isBehind) void answers.answer(highlighted.sheet, answer)
      return
    }
    if (event.altKey || event.ctrlKey || event.metaKey) return
    // Only in an empty field, since with text the arrows move the caret. Holding one down doesn't
    // run through the tabs.
    if (text === '' && !event.shiftKey && (event.key === 'ArrowRight' || event.key === 'ArrowLeft')) {
      stop()
      if (!event.repeat) showTab(nextTab(view.kind, event.key === 'ArrowRight' ? 1 : -1))
    } else if (event.key === 'Enter' && showsOldRows) stop()
    else if (event.key === 'Backspace' && text === '' && !event.shiftKey && !event.repeat && view.kind !== 'all') {
      // Repeats are left out in the condition above: holding Backspace to clear the text stops at
      // the empty field, and a fresh press is needed to leave the tab.
      stop()
      showTab('all')
    }
  }

  // Taken from `view` and not from `shownView`, so the scope menu shows the new choice at once
  // while the rows still follow.
  const taskScope = scopeTaskId(view)
  // `resetKey` joins all that decides which rows are shown: the files of task `42` for the text
  // `foo` give `files 42 foo true` once there are matches. If a tab gains another input that
  // changes its rows, it belongs in there or in the results key.
  return (
    <CommandList
      filtersItself
      resetKey={`${shownView.kind} ${scopeTaskId(shownView) ?? ''} ${query} ${shownKey}`}
      onHighlight={onHighlight}
      onKeyDownCapture={onKeyDown}
      className={styles.palette}
    >
      <CommandInput
        ref={field}
        value={text}
        placeholder={t(`goToAll.placeholder.${view.kind}`)}
        aria-label={t('goToAll.title')}
        onValueChange={setText}
      />
      <div className={styles.tabs}>
        <SegmentedControl
          aria-label={t('goToAll.tabs')}
          value={view.kind}
          options={paletteTabs.map((tab) => ({ value: tab, label: t(`goToFile.tab.${tab}`) }))}
          onChange={(tab) => showTab(tab)}
        />
        {'scope' in view && (
          <ScopeMenu
            taskId={taskScope}
            open={isChoosingScope}
            onOpenChange={setChoosingScope}
            onPick={(id, name) => {
              changeView({ kind: view.kind, scope: id === null ? { kind: 'all' } : { kind: 'task', taskId: id } })
              // Any scoped tab other than `files` is announced as chats, so a further one would
              // need its own messages.
              const place = view.kind === 'files' ? 'Files' : 'Chats'
              announceText(
                id === null ? t(`goToFile.scope.announce${place}All`) : t(`goToFile.scope.announce${place}`, { name }),
              )
            }}
          />
        )}
      </div>
      <HighlightContext value={highlight?.id}>
        <CommandItems aria-label={t('goToAll.results')} aria-busy={showsOldRows} className={styles.items}>
          <PaletteQueryContext value={query}>{rows}</PaletteQueryContext>
        </CommandItems>
      </HighlightContext>
      <footer className={styles.footer}>
        {highlighted && <AnswerKeyHints sheet={highlighted.sheet} />}
        <KeyHint combo="Enter" text={t('goToFile.hint.open')} />
        {view.kind !== 'all' && text === '' && <KeyHint combo="Backspace" text={t('goToFile.tab.all')} />}
        {(highlighted || view.kind === 'files' || /^palette:(?:task|waiting):/.test(highlight?.id ?? '')) && (
          <KeyHint combo="Alt+Enter" text={t('goToFile.hint.actions')} />
        )}
        {'scope' in view && scopeCombo && <KeyHint combo={scopeCombo} text={t('goToFile.hint.scope')} />}
        <KeyHint combo="Shift+Tab" text={t('goToFile.hint.switchTab')} />
      </footer>
      {editedCommand !== undefined && (
        <ShortcutEditor commandId={editedCommand} onClose={() => changeShortcut(undefined)} />
      )}
    </CommandList>
  )
}
