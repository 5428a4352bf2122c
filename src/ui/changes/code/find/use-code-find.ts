import { use, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { HotkeysContext } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { listen } from '#ui/foundation/helpers/dom-elements.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import type { FullTexts } from '../patch/full-texts.ts'
import type { CodeSelectionController } from '../selection/code-selection.ts'
import type { SelectionSurface } from '../selection-surface.ts'
import type { ViewerItem } from '../viewer-item.ts'
import { createCodeFind, refreshDelayMs, type CodeFind, type CodeFindView, type FindSettings } from './code-find.ts'
import { findActionFor } from './find-keys.ts'
import type { UnheldItem } from './find-state.ts'

const onOff = ['on', 'off'] as const

/** Marks an overlay or window that shows one view of code: the keys of its search work in all of it. */
const codeKeysSelector = '[data-code-keys]'

export type FindOptionName = 'matchCase' | 'wholeWord' | 'regex'

/** Shared by all views of code, and kept when their bars close. */
export function useFindOptions(kind: 'stack' | 'file') {
  const choices = {
    matchCase: useChoiceSetting('codeFind.matchCase', onOff, 'off'),
    wholeWord: useChoiceSetting('codeFind.wholeWord', onOff, 'off'),
    regex: useChoiceSetting('codeFind.regex', onOff, 'off'),
    onlyInChanges: useChoiceSetting(`codeFind.onlyInChanges.${kind}`, onOff, kind === 'stack' ? 'on' : 'off'),
  }
  const isOn = (name: keyof typeof choices) => choices[name][0] === 'on'
  return {
    options: { matchCase: isOn('matchCase'), wholeWord: isOn('wholeWord'), regex: isOn('regex') },
    onlyInChanges: isOn('onlyInChanges'),
    toggle: (name: keyof typeof choices) => choices[name][1](isOn(name) ? 'off' : 'on'),
  }
}

export interface CodeFindOptions {
  kind: 'stack' | 'file'
  /** Whether the person may choose between the changes and the whole files. */
  offersScope: boolean
  surface: SelectionSurface | undefined
  selection: CodeSelectionController
  items: readonly ViewerItem[]
  texts: FullTexts
}

export interface CodeFindControls extends FindSettings {
  /** For the element around the code and the find bar. */
  areaRef: (element: HTMLElement | null) => void
  /** What to look for in the files whose lines the view doesn't have; see `useUnheldMatches`. */
  search: (FindSettings & { query: string }) | null
  find: CodeFind
  view: CodeFindView
  offersScope: boolean
  toggle: (name: FindOptionName | 'onlyInChanges') => void
}

export function useCodeFind(given: CodeFindOptions): CodeFindControls {
  const { kind, offersScope, surface, selection, items, texts } = given
  const [area, areaRef] = useState<HTMLElement | null>(null)
  const [find] = useState(() => createCodeFind(selection))
  const view = useSyncExternalStore(find.subscribe, find.view)
  const { options, onlyInChanges, toggle } = useFindOptions(kind)
  const { matchCase, wholeWord, regex } = options
  const scope: FindSettings['scope'] = offersScope && onlyInChanges ? 'changes' : 'files'
  const { definitions: bindings } = use(HotkeysContext)

  useEffect(() => surface && find.attach(surface), [find, surface])
  useEffect(
    () => find.configure({ options: { matchCase, wholeWord, regex }, scope }),
    [find, matchCase, wholeWord, regex, scope],
  )
  useEffect(() => {
    const timer = setTimeout(find.refresh, refreshDelayMs)
    return () => clearTimeout(timer)
  }, [find, items])
  useEffect(() => texts.onLoaded(find.refresh), [find, texts])

  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const action = findActionFor(event, { isOpen: find.view().isOpen, offersScope, bindings })
    if (!action) return
    const [target] = event.composedPath()
    const isInField =
      target instanceof HTMLElement &&
      target.matches('input, textarea, [contenteditable]') &&
      target.closest('search') === null
    // Escape in a field belongs to what the field stands in, such as a comment.
    if (isInField && (action === 'close' || action === 'swallow')) return
    event.preventDefault()
    event.stopPropagation()
    if (action === 'close') find.close()
    else if (action === 'open') find.openFind()
    else if (action === 'next' || action === 'previous') {
      const direction = action === 'next' ? 1 : -1
      if (find.view().isOpen) find.step(direction)
      else find.openFind({ focus: false, step: direction })
    } else if (action !== 'swallow') toggle(action)
  })
  useEffect(() => {
    if (!area) return
    const around = area.closest(codeKeysSelector) ?? area
    const stops = [
      listen(around, 'keydown', (event) => onKey(event)),
      // With the focus nowhere, the keys are those of the view on top.
      listen(document, 'keydown', (event) => {
        if (
          event.target === document.body &&
          around.matches(codeKeysSelector) &&
          around.checkVisibility() &&
          !around.closest('[aria-hidden="true"]')
        ) {
          onKey(event)
        }
      }),
      // Dialogs listen at the document, and would close before the bar does.
      listen(
        window,
        'keydown',
        (event) => event.key === 'Escape' && event.composedPath().includes(around) && onKey(event),
        true,
      ),
    ]
    return () => stops.forEach((stop) => stop())
  }, [area])

  const search =
    view.isOpen && view.query !== '' && view.error === undefined ? { query: view.query, options, scope } : null
  return { find, view, search, options, scope, offersScope, toggle, areaRef }
}

/** Counts files that match, and whose lines the view doesn't have, and lets steps lead to them. */
export function useUnheldMatches({ find }: CodeFindControls, items: readonly UnheldItem[]): void {
  useEffect(() => find.setUnheld(items), [find, items])
}
