/*
 * Draws the find bar and turns what the person does into calls on `controls`, which holds the
 * state. Typing, Enter and the buttons change nothing here; their effect comes back with the next
 * view, as do the count and the error. Focus works the same way: the view carries a counter, and
 * an effect answers each new value of it. The names of most buttons are put together with the keys
 * of their commands.
 */
import { CaseSensitive, ChevronDown, ChevronUp, Diff, Regex, WholeWord, X } from 'lucide-react'
import { use, useLayoutEffect, useRef, type KeyboardEvent } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton, IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { effectiveCombo } from '#ui/components/primitives/hotkeys/bindings.ts'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isDesktopPage } from '#ui/components/primitives/hotkeys/host-commands.ts'
import { HotkeysContext } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './find-bar.module.css'
import { matchLimit } from './find-matches.ts'
import type { CodeFindControls } from './use-code-find.ts'

interface FindBarProps {
  controls: CodeFindControls
  /** How to read the rest of a file of which only the first part is read. */
  partial?: { isLoading: boolean; onLoadRest: () => void } | undefined
  /** What the search doesn't cover, or not yet. */
  notice?: string | undefined
}

export function CodeFindBar({ controls, partial, notice }: FindBarProps) {
  const { find, view, options, scope, offersScope, toggle } = controls
  const t = useTranslation()
  const nameOf = useNameWithKeys()
  const field = useRef<HTMLInputElement>(null)
  const { isOpen, focusRequests, query, isSearching, error, ordinal, total, capped } = view
  // A layout effect, so the focus moves before the browser paints. It depends on the counter
  // alone: typing or new results don't select the text again, while a repeated request does, even
  // if the bar is already open.
  useLayoutEffect(() => {
    // 0 means that nobody has asked for the focus yet. A bar that mounts with a higher count does
    // take it.
    if (focusRequests === 0) return
    // There is no field while the bar is closed. On opening, `isOpen` and the counter change in
    // one update, so the input is already in place when this runs.
    field.current?.focus({ preventScroll: true })
    // With the old query selected, typing replaces it.
    field.current?.select()
  }, [focusRequests])
  // Stands after the hooks, since React needs the same ones in each render, whether the bar is
  // open or closed.
  if (!isOpen) return null

  const onKeyDown = (event: KeyboardEvent) => {
    // With an input method, Enter confirms the composed text and mustn't step as well.
    if (event.nativeEvent.isComposing) return
    // Keys from the whole bar arrive here. Enter on a button has to remain that button's click: on
    // the one for the previous match it would otherwise step forward.
    if (event.key !== 'Enter' || event.target !== field.current) return
    find.step(event.shiftKey ? -1 : 1)
    // The key is used up here, so neither the browser's default action nor a React handler further
    // out acts on it too.
    event.preventDefault()
    event.stopPropagation()
  }
  const limit = matchLimit.toLocaleString(t.locale)
  // Once the matches are capped, the total is no full count, so the text for the limit takes its
  // place.
  const shownTotal = capped ? t('codeFind.countLimit', { limit }) : total.toLocaleString(t.locale)
  // `ordinal` may be 0 while `total` isn't: there are matches, but none is current, as when find
  // rests on a file that isn't held.
  const count =
    total === 0
      ? t('codeFind.noResults')
      : t('codeFind.count', { current: ordinal.toLocaleString(t.locale), total: shownTotal })
  return (
    <search aria-label={t('codeFind.label')} className={styles.bar} onKeyDown={onKeyDown}>
      <div className={styles.line}>
        <Input
          ref={field}
          variant="plain"
          className={styles.field}
          value={query}
          placeholder={t('codeFind.placeholder')}
          aria-label={t('codeFind.label')}
          aria-invalid={error !== undefined}
          spellCheck={false}
          onChange={({ currentTarget }) => find.setQuery(currentTarget.value)}
        />
        {query !== '' && error === undefined && !isSearching && (
          <OptionalTooltip content={capped && t('codeFind.limitTooltip', { limit })}>
            <span className={styles.count}>{count}</span>
          </OptionalTooltip>
        )}
        <IconToggleButton
          label={nameOf('codeFind.matchCase', 'code-find-match-case')}
          pressed={options.matchCase}
          onClick={() => toggle('matchCase')}
        >
          <CaseSensitive aria-hidden />
        </IconToggleButton>
        <IconToggleButton
          label={nameOf('codeFind.wholeWord', 'code-find-whole-word')}
          pressed={options.wholeWord}
          onClick={() => toggle('wholeWord')}
        >
          <WholeWord aria-hidden />
        </IconToggleButton>
        <IconToggleButton
          label={nameOf('codeFind.regex', 'code-find-regex')}
          pressed={options.regex}
          onClick={() => toggle('regex')}
        >
          <Regex aria-hidden />
        </IconToggleButton>
        {offersScope && (
          <IconToggleButton
            label={nameOf('codeFind.onlyInChanges', 'code-find-only-in-changes')}
            pressed={scope === 'changes'}
            onClick={() => toggle('onlyInChanges')}
          >
            <Diff aria-hidden />
          </IconToggleButton>
        )}
        <IconButton
          label={nameOf('codeFind.previous', 'code-find-previous')}
          disabled={total === 0}
          onClick={() => find.step(-1)}
        >
          <ChevronUp aria-hidden />
        </IconButton>
        <IconButton
          label={nameOf('codeFind.next', 'code-find-next')}
          disabled={total === 0}
          onClick={() => find.step(1)}
        >
          <ChevronDown aria-hidden />
        </IconButton>
        <IconButton label={t('codeFind.close')} onClick={find.close}>
          <X aria-hidden />
        </IconButton>
      </div>
      {error !== undefined && (
        <p role="alert" className={`${styles.note} ${styles.error}`}>
          {t('codeFind.invalidRegex', { message: error })}
        </p>
      )}
      {notice !== undefined && (
        <p role="status" className={styles.note}>
          {notice}
        </p>
      )}
      {partial && (
        <div className={styles.line}>
          <span className={styles.note}>{t('codeFind.partialFile')}</span>
          <Button variant="quiet" size="xs" loading={partial.isLoading} onClick={partial.onLoadRest}>
            {t('codeFind.loadRest')}
          </Button>
        </div>
      )}
    </search>
  )
}

/**
 * The names whose text takes a `shortcut`. The close button isn't among them and gets its name
 * from `t` directly.
 */
type NameKey = `codeFind.${'matchCase' | 'wholeWord' | 'regex' | 'onlyInChanges' | 'previous' | 'next'}`

/** A command without keys has its name alone. */
function useNameWithKeys() {
  const t = useTranslation()
  const { definitions } = use(HotkeysContext)
  // Looks the keys up at each call, so a name drawn again follows the definitions of that render.
  return (name: NameKey, command: string) => {
    const isMac = isMacPlatform()
    const combo = effectiveCombo(command, { definitions, isDesktop: isDesktopPage() })
    // A command without a combo gives no keys, and so an empty shortcut in the name.
    const keys = combo === null ? [] : comboKeycaps(combo, { isMac, t }).map(({ symbol }) => symbol)
    // Keycaps `Ctrl` and `F` become `Ctrl+F`; on a Mac the symbols stand side by side without a
    // sign. An empty shortcut leaves ` ()` at the end of the name, which the pattern cuts off.
    return t(name, { shortcut: keys.join(isMac ? '' : '+') }).replace(/ \(\)$/, '')
  }
}
