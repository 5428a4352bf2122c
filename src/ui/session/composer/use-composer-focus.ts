import { useCallback, useEffect, type RefObject } from 'react'
import { isBehindOpenLayer } from '#ui/components/primitives/layers/focused-element.ts'
import { findFieldBeforeResize, isWritingOutside } from '#ui/components/primitives/layers/writing-place.ts'
import { useOnReturn } from '#ui/foundation/kept-view.ts'
import type { PromptComposerHandle } from './prompt-composer.tsx'

const composers = new WeakSet<Element>()

/**
 * Whether the person writes in a shell or a note, and the composer has appeared only because the window's size changed.
 */
function isLeftElsewhere(): boolean {
  const field = findFieldBeforeResize()
  return field !== null && !composers.has(field)
}

/**
 * Focuses the composer when its view opens. It leaves the focus alone when the person has opened a menu or a search
 * meanwhile: the menu would close, and their words would go to the agent.
 */
export function useComposerFocus(composer: RefObject<PromptComposerHandle | null>, active: boolean): void {
  const comeToWrite = useCallback(() => {
    const view = composer.current?.editor()?.view
    if (!view) return
    composers.add(view.contentDOM)
    if (active && !isBehindOpenLayer(view.dom) && !isWritingOutside(view.dom) && !isLeftElsewhere()) view.focus()
  }, [composer, active])
  useEffect(comeToWrite, [comeToWrite])
  useOnReturn(comeToWrite)
}
