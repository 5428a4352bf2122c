/*
 * Renders a combobox over a coloured copy of its own text, with a layer for either suggestions or
 * the explanation of a problem. The text belongs to the caller, while caret, listing, active row
 * and dismissed problem are kept here. Typing, the down arrow or an accepted suggestion sets a
 * `Listing`, from which each render derives the suggestions as long as it fits the text and caret.
 * Accepting one sends the new text through `onValueChange`, and a layout effect places the caret
 * once that text has come back as `value`.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import { Ban, Search, X } from 'lucide-react'
import {
  Fragment,
  memo,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type ComponentProps,
  type KeyboardEvent,
  type Ref,
  type RefObject,
} from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { AnchoredLayerContent } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { Popper, PopperAnchor } from '#ui/components/primitives/layers/popper.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { taskQueryProblems, type TaskQueryProblem } from '#common/task-query/problems.ts'
import { queryTermAt } from '#common/task-query/query-term.ts'
import type { Span } from '#common/task-query/tokenize.ts'
import type { FilterSource } from '../use-filter-source.ts'
import { highlightFilterQuery, type HighlightPart } from './highlight-query.ts'
import { queryProblemText } from './problem-texts.ts'
import { queryAnchorRect } from './query-anchor.ts'
import { exclusionLabel, suggestForQuery, suggestionSpokenLabel, type QuerySuggestion } from './suggestions.ts'
import styles from './query-input.module.css'

/**
 * The caller's `onKeyDown`, `onBlur` and `onSelect` still run, each before the field's own
 * handling. Changes of the text are reported by `onValueChange` alone.
 */
export interface QuerySuggestionInputProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'size'> {
  value: string
  onValueChange: (text: string) => void
  source: FilterSource
  ref?: Ref<HTMLInputElement>
}

/** For what the suggestions are listed. Any other text or caret closes them. */
interface Listing {
  text: string
  caret: number
  /**
   * True if somebody asked for the list by the down arrow, or if it follows an accepted suggestion
   * that needs a continuation; false while typing.
   */
  isRequested: boolean
}

/** A text field for queries: it colours what filters, offers what fits, and explains what doesn't. */
export function QuerySuggestionInput({
  value,
  onValueChange,
  source,
  className,
  onKeyDown,
  onBlur,
  onSelect,
  ref,
  ...props
}: QuerySuggestionInputProps) {
  const t = useTranslation()
  const listId = useId()
  const problemId = useId()
  const field = useRef<HTMLInputElement>(null)
  // The caller's ref and the field's own one must both get the element, as the code below needs it
  // for focus, caret and scroll position.
  const refs = useComposedRefs(ref, field)
  const mirror = useRef<HTMLDivElement>(null)
  // `null` after a blur and while a range is selected. No problem is explained then.
  const [caret, setCaret] = useState<number | null>(null)
  const [listing, setListing] = useState<Listing | null>(null)
  // -1 means that no row is active, so Enter isn't taken for a suggestion.
  const [active, setActive] = useState(-1)
  const [dismissed, setDismissed] = useState<string | null>(null)
  /** Where the caret goes once the text that an accepted suggestion made is there. */
  const nextCaret = useRef<{ text: string; caret: number }>(undefined)

  // A listing that no longer fits isn't removed from the state, it just yields no suggestions. A
  // caret of `null` is let through, so selecting a range doesn't close the list by itself.
  const isListed = listing !== null && listing.text === value && (caret === null || caret === listing.caret)
  const suggestions = isListed ? suggestForQuery(t, source, listing) : []
  const isOpen = suggestions.length > 0
  const problems = taskQueryProblems(value, source.context)
  // The whole text is part of the key. A dismissed explanation thus stays away for this very text,
  // and can return with the next letter.
  const problemKey = (problem: TaskQueryProblem) => `${problem.from} ${value}`
  // The caret must be behind the start of the problem and may stand right at its end: for one from
  // 4 to 9, that is 5 to 9. An open list takes precedence.
  const explained =
    isOpen || caret === null
      ? undefined
      : problems.find((problem) => problem.from < caret && caret <= problem.to && problemKey(problem) !== dismissed)

  // The problems are handed over so that they aren't worked out a second time.
  const parts = highlightFilterQuery(value, source.context, problems)
  const isColoured = parts.length + problems.length > 0
  const hasLayer = isOpen || explained !== undefined
  /** Nobody sees it behind plain words. */
  const isMirrored = isColoured || hasLayer

  // Text set from code can leave the caret at the end of the field. This puts it right before the
  // browser paints. If `value` isn't yet the text that was accepted, the position is kept for a
  // later change.
  useLayoutEffect(() => {
    const next = nextCaret.current
    if (next?.text !== value) return
    field.current?.setSelectionRange(next.caret, next.caret)
    nextCaret.current = undefined
  }, [value])
  useLayoutEffect(() => {
    const input = field.current
    if (!input || !isMirrored) return
    // Asked at once, the browser would lay out the page for each letter before the list below follows.
    const frame = requestAnimationFrame(() => {
      if (mirror.current) mirror.current.scrollLeft = input.scrollLeft
    })
    // Cancelled when the text changes before the frame comes, so quick typing measures once and
    // not for each letter.
    return () => cancelAnimationFrame(frame)
  }, [value, isMirrored])

  function list(next: Listing | null) {
    setListing(next)
    const term = next && queryTermAt(next.text, next.caret, source.context, true)
    // Behind a colon, the first one is most likely meant. Words are searched for as they are.
    setActive(term?.head ? 0 : -1)
  }
  // Replaces the range of the suggestion and puts the caret behind it. With `foo st bar`, a range
  // from 4 to 6 and the insert `state:`, the text becomes `foo state: bar` and the caret stands at
  // 10.
  function accept({ edit: { from, to, insert } }: QuerySuggestion) {
    const text = value.slice(0, from) + insert + value.slice(to)
    const at = from + insert.length
    // Must be set before `onValueChange`, since the layout effect reads it when the new text
    // arrives.
    nextCaret.current = { text, caret: at }
    setCaret(at)
    onValueChange(text)
    // An insert that ends in a colon or minus is only the beginning of a condition, so the list
    // opens again for what follows. Any other one closes it.
    list(/[:-]$/.test(insert) ? { text, caret: at, isRequested: true } : null)
    field.current?.focus()
  }
  function handleKey(event: KeyboardEvent<HTMLInputElement>) {
    // The caller comes first and can claim a key by preventing its default.
    onKeyDown?.(event)
    const { altKey, ctrlKey, metaKey, shiftKey, key, currentTarget } = event
    // While an input method composes a character, Enter and the arrows belong to it. Keys with a
    // modifier other than Shift are left to shortcuts.
    if (event.defaultPrevented || event.nativeEvent.isComposing || altKey || ctrlKey || metaKey) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[key]
    const chosen = suggestions[active]
    if (step && !shiftKey && isOpen) {
      const { length } = suggestions
      // Moves in a circle. With 5 rows, down from 4 gives (4 + 1 + 5) % 5 = 0 and up from 0 gives
      // 4; adding the length avoids a negative remainder. From -1, down starts at the first row
      // and up at the last.
      setActive(active < 0 ? (step > 0 ? 0 : length - 1) : (active + step + length) % length)
    } else if (key === 'ArrowDown' && !shiftKey) {
      const at = Math.min(currentTarget.selectionStart ?? value.length, value.length)
      const asked = { text: value, caret: at, isRequested: true }
      // Returns before the default is prevented, so the arrow keeps its usual effect if there is
      // nothing to offer.
      if (suggestForQuery(t, source, asked).length === 0) return
      // The caret is set along with the listing because `isListed` compares the two.
      setCaret(at)
      list(asked)
    } else if (chosen && (key === 'Enter' || (key === 'Tab' && !shiftKey))) accept(chosen)
    else if (key === 'Escape' && isOpen) {
      // Escape closes the list and goes no further, so a surrounding layer doesn't close with it.
      // Once the list is closed, the key passes through.
      setListing(null)
      event.stopPropagation()
    } else return
    // Reached only by keys that were handled above; the others have returned.
    event.preventDefault()
  }

  // The layer stands at the start of the term, so it doesn't wander with each letter. Without a
  // term it takes the caret, and without a caret the end of the text.
  const anchorAt = queryTermAt(value, caret ?? value.length, source.context, true)?.start ?? caret ?? value.length
  return (
    <>
      <div data-slot="query-input" className={mergeClassNames(styles.field, className)}>
        {searchIcon}
        <div className={styles.text}>
          <div ref={mirror} aria-hidden data-search-overlay="" className={styles.mirror}>
            {isMirrored && <MirroredQuery text={value} parts={parts} problems={problems} anchorAt={anchorAt} />}
          </div>
          <input
            autoComplete="off"
            autoCapitalize="off"
            spellCheck={false}
            enterKeyHint="search"
            {...props}
            ref={refs}
            type="text"
            role="combobox"
            aria-expanded={isOpen}
            aria-autocomplete="list"
            aria-controls={isOpen ? listId : undefined}
            aria-activedescendant={isOpen && active >= 0 ? `${listId}-${active}` : undefined}
            aria-describedby={explained ? problemId : undefined}
            value={value}
            data-coloured={isColoured ? '' : undefined}
            onChange={({ target }) => {
              // Caret and listing get the same position, and the listing the new text. If they
              // differed, the suggestions would be missing in the next render.
              const at = target.selectionStart ?? target.value.length
              setCaret(at)
              onValueChange(target.value)
              list({ text: target.value, caret: at, isRequested: false })
            }}
            onSelect={(event) => {
              onSelect?.(event)
              const { selectionStart, selectionEnd } = event.currentTarget
              // A selected range has no single caret, so nothing is explained for it.
              const at = selectionStart === selectionEnd ? selectionStart : null
              // Each letter moves the caret to where it is known to be, and the field would be drawn once more.
              if (at !== caret) setCaret(at)
            }}
            onScroll={({ currentTarget }) => {
              if (mirror.current) mirror.current.scrollLeft = currentTarget.scrollLeft
            }}
            onKeyDown={handleKey}
            onBlur={(event) => {
              onBlur?.(event)
              // Leaving the field closes both layers: the list goes with the listing, the
              // explanation with the caret.
              setListing(null)
              setCaret(null)
            }}
          />
        </div>
        {value !== '' && <ClearButton onValueChange={onValueChange} field={field} />}
      </div>
      {hasLayer && (
        <Popper>
          <PopperAnchor virtualRef={{ current: { getBoundingClientRect: () => queryAnchorRect(field.current) } }} />
          {isOpen && (
            <AnchoredLayerContent className={styles.layer}>
              <div role="listbox" id={listId} aria-label={t('dashboard.search.suggestions')}>
                {suggestions.map((suggestion, index) => (
                  <Fragment key={suggestion.id}>
                    {suggestion.kind === 'exclude' && suggestion.facet === undefined && (
                      <div aria-hidden className={styles.line} />
                    )}
                    <SuggestionRow
                      id={`${listId}-${index}`}
                      suggestion={suggestion}
                      isActive={index === active}
                      onAccept={accept}
                    />
                  </Fragment>
                ))}
              </div>
            </AnchoredLayerContent>
          )}
          {explained && (
            <QueryProblemPopover
              id={problemId}
              line={queryProblemText(t, explained, source.context)}
              onDismiss={() => setDismissed(problemKey(explained))}
            />
          )}
        </Popper>
      )}
    </>
  )
}

const searchIcon = <Search aria-hidden className={iconClass('sm')} />

interface ClearButtonProps extends Pick<QuerySuggestionInputProps, 'onValueChange'> {
  field: RefObject<HTMLInputElement | null>
}

/** The button that clears the field. It stays as it is while somebody types. */
const ClearButton = memo(function ClearButton({ onValueChange, field }: ClearButtonProps) {
  const t = useTranslation()
  return (
    <IconButton
      size="xs"
      label={t('dashboard.search.clear')}
      onClick={() => {
        onValueChange('')
        // The click may have moved the focus to the button, which vanishes with the text.
        field.current?.focus()
      }}
    >
      <X aria-hidden />
    </IconButton>
  )
})

interface MirroredQueryProps {
  text: string
  parts: readonly HighlightPart[]
  problems: readonly Span[]
  /** Where the suggestions stand. */
  anchorAt: number
}

/** The text once more, in colours. It lies exactly behind that of the field. */
function MirroredQuery({ text, parts, problems, anchorAt }: MirroredQueryProps) {
  const spans = [...parts, ...problems]
  // Every border at which the look can change, each once, so that `from` can serve as a key. For
  // 12 letters with a key from 0 to 5, a value from 5 to 9 and the anchor at 5, the cuts are 0, 5,
  // 9 and 12. The last one gives an empty piece, which is needed to hold an anchor at the end of
  // the text.
  const cuts = [...new Set([0, anchorAt, text.length, ...spans.flatMap(({ from, to }) => [from, to])])]
  return cuts
    .toSorted((one, other) => one - other)
    .map((from, index, sorted) => {
      // Testing the start of a piece is enough, since no span begins or ends within one. `to` is
      // exclusive, so of two neighbours only the second holds the border.
      const holds = (span: Span) => span.from <= from && from < span.to
      const part = parts.find(holds)
      return (
        <Fragment key={from}>
          {from === anchorAt && <span data-query-anchor="" />}
          <span
            className={part && styles[part.exclude ? 'excluded' : part.part]}
            data-query-problem={problems.find(holds)?.from}
          >
            {text.slice(from, sorted[index + 1])}
          </span>
        </Fragment>
      )
    })
}

interface QueryProblemPopoverProps {
  id: string
  line: string
  onDismiss: () => void
}

/** What is wrong with the words at the caret, and what to write instead. */
function QueryProblemPopover({ id, line, onDismiss }: QueryProblemPopoverProps) {
  // Preventing the default of the mouse press keeps the focus in the field. Otherwise the blur
  // would set the caret to `null` and take this popover away before the click arrives.
  const t = useTranslation()
  return (
    <AnchoredLayerContent className={styles.layer}>
      <p id={id} className={styles.problemLine}>
        {line}
      </p>
      <IconButton
        size="xs"
        tabIndex={-1}
        label={t('common.close')}
        onMouseDown={(event) => event.preventDefault()}
        onClick={onDismiss}
      >
        <X aria-hidden />
      </IconButton>
    </AnchoredLayerContent>
  )
}

interface SuggestionRowProps {
  id: string
  suggestion: QuerySuggestion
  isActive: boolean
  onAccept: (suggestion: QuerySuggestion) => void
}

function SuggestionRow({ id, suggestion, isActive, onAccept }: SuggestionRowProps) {
  const t = useTranslation()
  const { kind, label, count, detail } = suggestion
  // A count wins over the detail. It is turned into text first, so a count of 0 is shown as "0"
  // and not dropped by the check below.
  const trailing = count === undefined ? detail : count.toLocaleString(t.locale)
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events -- the field has the focus, and takes Enter
    <div
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={isActive}
      aria-label={suggestionSpokenLabel(suggestion, t)}
      className={styles.suggestion}
      // The field keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => onAccept(suggestion)}
    >
      <SuggestionIcon item={suggestion} />
      <span className={styles.label}>{kind === 'exclude' ? exclusionLabel(suggestion, t) : label}</span>
      {trailing && <span className={styles.trailing}>{trailing}</span>}
    </div>
  )
}

/**
 * An exclusion shows its sign even if it has a colour. Without a colour the other kinds leave the
 * span empty, but it is still drawn.
 */
const SuggestionIcon = ({ item: { kind, color } }: { item: QuerySuggestion }) => (
  <span aria-hidden className={styles.icon}>
    {kind === 'exclude' ? (
      <Ban className={iconClass('sm')} />
    ) : (
      color && <span className={styles.swatch} style={{ background: `oklch(var(--group-${color}))` }} />
    )}
  </span>
)
